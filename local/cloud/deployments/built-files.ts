import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { writeFileAtomically } from '../../../base/node/atomic-file';
import { filesIn, type ProjectFiles } from '../../../base/node/project/project-files';

/** A file that came into a version after its checkout, as it lay there before the app was started. */
interface BuiltFile {
  size: number;
  modified: number;
  /** It came from elsewhere, as submodules do, and not by the build. */
  isBrought?: true;
}

/** By their paths in the version. */
export type BuiltFiles = Map<string, BuiltFile>;

/** Beside the history, where neither the app nor its visitors meet it. */
const NOTE = '.git/built-files.json';
/** Folders of packages and of what programs make of them: nobody's own files. */
export const PACKAGE_FOLDERS: readonly string[] = ['.git', 'node_modules', '.venv', '__pycache__'];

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

const writeNote = (folder: string, built: BuiltFiles): Promise<void> =>
  writeFileAtomically(join(folder, NOTE), JSON.stringify([...built]), 0o600);

/**
 * Once, after the build: from then on the app itself writes, and copies of the version have other times.
 * `brought` is what was there before it.
 */
export async function noteBuiltFiles(folder: string, brought: BuiltFiles): Promise<void> {
  const built = await findBuiltFiles(folder);
  for (const [path, { size, modified }] of brought) {
    const now = built.get(path);
    if (now?.size === size && now.modified === modified) now.isBrought = true;
  }
  await writeNote(folder, built);
}

/** For a version that has none and went live then: what was written later counts as changed. */
export async function noteFormerFiles(folder: string, liveSince: number): Promise<void> {
  const built = await findBuiltFiles(folder);
  for (const [path, file] of built) {
    const { ctimeMs } = await lstat(join(folder, path));
    if (ctimeMs > liveSince) built.set(path, { ...file, modified: 0 });
  }
  await writeNote(folder, built);
}

/** Null for versions of former services. */
export async function readBuildNote(folder: string): Promise<BuiltFiles | null> {
  const note = await readFile(join(folder, NOTE), 'utf8').catch(() => null);
  return note === null ? null : new Map(JSON.parse(note));
}

/** Where there is no note, the times count. */
export const readBuiltFiles = async (folder: string): Promise<BuiltFiles> =>
  (await readBuildNote(folder)) ?? findBuiltFiles(folder);

/** The version, as far as its build has written it. */
export async function builtPart(folder: string): Promise<ProjectFiles> {
  const [built, root] = await Promise.all([readBuiltFiles(folder), realpath(folder)]);
  // A build may leave a mere link to its pages.
  const placeOf = (path: string) => realpath(join(root, path)).catch(() => root);
  return {
    ...filesIn(folder),
    async has(path) {
      const file = built.get(relative(root, await placeOf(path)));
      return file !== undefined && !file.isBrought;
    },
  };
}
