import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { writeFileAtomically } from '../../../base/node/atomic-file';
import { getSha256OfFile } from '../../../base/node/file-digest';
import { readFileStatus } from '../../../base/node/file-status';
import { getProjectFiles, type ProjectFiles } from '../../../base/node/project/project-files';

/** A file that came into a version after its checkout, as it lay there before the app was started. */
interface BuiltFile {
  size: number;
  modified: number;
  /** Of its content: some apps are built again with each start. */
  digest?: string;
  /** It came from elsewhere, as submodules do, or by the app's own start, and not by the build. */
  isBrought?: true;
}

/** By their paths in the version. */
export type BuiltFiles = Map<string, BuiltFile>;

/** Beside the history, where neither the app nor its visitors meet it. */
const NOTE = '.git/built-files.json';
/** Folders of packages and of what programs make of them: nobody's own files. */
export const PACKAGE_FOLDERS: readonly string[] = ['.git', 'node_modules', '.venv', '__pycache__'];
/** What frameworks write anew whenever it is missing. */
export const CACHE_FOLDERS: readonly string[] = [
  '.next',
  '.nuxt',
  '.svelte-kit',
  '.angular',
  '.turbo',
  '.expo',
  '.cache',
  '.parcel-cache',
];
/** Stands for the time of a file that the app had changed before it was noted. */
const CHANGED = 0;
/** Code that builds leave. */
const BUILT_CODE =
  /^(?:dist|build|out|lib)\/.*\.(?:[cm]?js|d\.[cm]?ts|css|html|map)$|\.tsbuildinfo$/;

/** Whatever copies say of their age. */
export async function findBuiltFiles(folder: string): Promise<BuiltFiles> {
  // Git writes it last.
  const checkout = await lstat(join(folder, '.git/HEAD')).catch(() => null);
  const found: BuiltFiles = new Map();
  async function look(place: string): Promise<void> {
    // Nobody may look into some folders, and a running app may take away any.
    const entries = await readdir(join(folder, place), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const path = join(place, entry.name);
      if (entry.isDirectory()) {
        if (!PACKAGE_FOLDERS.includes(entry.name)) await look(path);
        continue;
      }
      const file = await lstat(join(folder, path)).catch(() => null);
      if (!file || (checkout && file.ctimeMs <= checkout.ctimeMs)) continue;
      found.set(path, { size: file.size, modified: file.mtimeMs });
    }
  }
  await look('');
  return found;
}

const digestOf = (folder: string, path: string) =>
  getSha256OfFile(join(folder, path)).catch(() => undefined);

async function writeNote(folder: string, built: BuiltFiles): Promise<void> {
  for (const [path, file] of built) {
    const isCache = path.split('/').some((name) => CACHE_FOLDERS.includes(name));
    if (file.modified !== CHANGED && !isCache) file.digest ??= await digestOf(folder, path);
  }
  await writeFileAtomically(join(folder, NOTE), JSON.stringify([...built]), 0o600);
}

/**
 * Once, after the build: from then on the app itself writes, and copies of the version have other times.
 * `brought` is what was there before it.
 */
export async function recordBuiltFiles(folder: string, brought: BuiltFiles): Promise<void> {
  const built = await findBuiltFiles(folder);
  for (const [path, { size, modified }] of brought) {
    const now = built.get(path);
    if (now?.size === size && now.modified === modified) now.isBrought = true;
  }
  await writeNote(folder, built);
}

/**
 * Before anybody has come: an app may also be built by nothing but its start. What the version before has
 * alike is written anew with each.
 */
export async function recordFilesOfFirstStart(folder: string, former: string | null): Promise<void> {
  const [noted, found] = await Promise.all([readOrFindBuiltFiles(folder), findBuiltFiles(folder)]);
  const isWrittenAnew = async (path: string, { size }: BuiltFile) => {
    const before = former && (await lstat(join(former, path)).catch(() => null));
    if (!before || before.size !== size) return false;
    const digest = await digestOf(folder, path);
    return digest !== undefined && digest === (await digestOf(former, path));
  };
  for (const [path, file] of found) {
    const before = noted.get(path);
    if (before?.modified === file.modified) continue;
    if (!BUILT_CODE.test(path) && !(await isWrittenAnew(path, file))) continue;
    noted.set(path, { ...file, isBrought: before ? before.isBrought : true });
  }
  await writeNote(folder, noted);
}

/** Whether a file is as the build has left it, or would leave it again. */
export async function hasRecordedContent(folder: string, path: string, built: BuiltFile): Promise<boolean> {
  const now = await readFileStatus(join(folder, path));
  if (now?.size !== built.size) return false;
  if (now.mtimeMs === built.modified) return true;
  return built.digest !== undefined && (await digestOf(folder, path)) === built.digest;
}

/** For a version that has none and went live then: what was written later counts as changed. */
export async function recordFilesOfOlderVersion(folder: string, liveSince: number): Promise<void> {
  const built = await findBuiltFiles(folder);
  for (const [path, file] of built) {
    const { ctimeMs } = await lstat(join(folder, path));
    if (ctimeMs > liveSince) built.set(path, { ...file, modified: CHANGED });
  }
  await writeNote(folder, built);
}

/** Null for versions of former services. */
export async function readBuildRecord(folder: string): Promise<BuiltFiles | null> {
  const note = await readFile(join(folder, NOTE), 'utf8').catch(() => null);
  return note === null ? null : new Map(JSON.parse(note));
}

/** Where there is no note, the times count. */
export const readOrFindBuiltFiles = async (folder: string): Promise<BuiltFiles> =>
  (await readBuildRecord(folder)) ?? findBuiltFiles(folder);

/** The version, as far as its build has written it. */
export async function getFilesOfBuild(folder: string): Promise<ProjectFiles> {
  const [built, root] = await Promise.all([readOrFindBuiltFiles(folder), realpath(folder)]);
  // A build may leave a mere link to its pages.
  const placeOf = (path: string) => realpath(join(root, path)).catch(() => root);
  return {
    ...getProjectFiles(folder),
    async has(path) {
      const file = built.get(relative(root, await placeOf(path)));
      return file !== undefined && !file.isBrought;
    },
  };
}
