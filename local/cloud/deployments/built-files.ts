import { lstat, readdir, readFile, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { writeFileAtomically } from '../../../base/node/atomic-file';
import { getSha256OfFile } from '../../../base/node/file-digest';
import { readFileStatus } from '../../../base/node/file-status';
import { getProjectFiles, type ProjectFiles } from '../../../base/node/project/project-files';

/** The recorded state of a file that was created after a version was checked out, usually by building that version. */
interface BuiltFile {
  size: number;
  modified: number;
  /**
   * The hash of the content. It shows whether a file was written again without a change, as some apps do at each start.
   */
  digest?: string;
  /** Set if the file already existed before the build, and the build hasn't changed it. */
  isBrought?: true;
}

/** The recorded files, by their path relative to the version's folder. */
export type BuiltFiles = Map<string, BuiltFile>;

/**
 * The path of the file that lists the built files. It is in `.git`, so that the app doesn't find it, and visitors can't
 * read it.
 */
const RECORD_FILE = '.git/built-files.json';
/** Folders for git, packages and compiled Python code, which contain no data of apps. */
export const PACKAGE_FOLDERS: readonly string[] = ['.git', 'node_modules', '.venv', '__pycache__'];
/** Caches that frameworks create again if they are missing. */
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
/**
 * Recorded as the modification time of a file that the app has changed. It differs from every real time, so the file
 * always counts as changed.
 */
const CHANGED_BY_APP = 0;
const BUILT_CODE =
  /^(?:dist|build|out|lib)\/.*\.(?:[cm]?js|d\.[cm]?ts|css|html|map)$|\.tsbuildinfo$/;

/**
 * Finds the files that were written after the checkout. Compares the times of their last status change (ctime), because
 * copied files can keep an older modification time.
 */
export async function findBuiltFiles(folder: string): Promise<BuiltFiles> {
  // Git writes `.git/HEAD` at the end of a checkout, so files with a later time were created after the checkout.
  const endOfCheckout = await lstat(join(folder, '.git/HEAD')).catch(() => null);
  const checkedOutAt = endOfCheckout?.ctimeMs ?? Number.NEGATIVE_INFINITY;
  const builtFiles: BuiltFiles = new Map();

  async function searchFolder(subfolder: string): Promise<void> {
    // Treats unreadable folders as empty. A running app may also delete folders at any time.
    const entries = await readdir(join(folder, subfolder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const path = join(subfolder, entry.name);
      if (entry.isDirectory()) {
        if (!PACKAGE_FOLDERS.includes(entry.name)) await searchFolder(path);
        continue;
      }
      const status = await lstat(join(folder, path)).catch(() => null);
      if (status && status.ctimeMs > checkedOutAt) {
        builtFiles.set(path, { size: status.size, modified: status.mtimeMs });
      }
    }
  }

  await searchFolder('');
  return builtFiles;
}

const digestOf = (folder: string, path: string) =>
  getSha256OfFile(join(folder, path)).catch(() => undefined);

async function writeRecord(folder: string, built: BuiltFiles): Promise<void> {
  for (const [path, file] of built) {
    const isCache = path.split('/').some((name) => CACHE_FOLDERS.includes(name));
    if (file.modified !== CHANGED_BY_APP && !isCache) file.digest ??= await digestOf(folder, path);
  }
  await writeFileAtomically(join(folder, RECORD_FILE), JSON.stringify([...built]), 0o600);
}

/** Must be called right after the build, before the app starts and creates files of its own. */
export async function recordBuiltFiles(
  folder: string,
  filesBeforeBuild: BuiltFiles,
): Promise<void> {
  const built = await findBuiltFiles(folder);
  for (const [path, { size, modified }] of filesBeforeBuild) {
    const file = built.get(path);
    const isUnchanged = file?.size === size && file.modified === modified;
    if (isUnchanged) file.isBrought = true;
  }
  await writeRecord(folder, built);
}

async function hasSameContent(folder: string, formerFolder: string, path: string, size: number) {
  const formerStatus = await lstat(join(formerFolder, path)).catch(() => null);
  if (formerStatus?.size !== size) return false;
  const digest = await digestOf(folder, path);
  return digest !== undefined && digest === (await digestOf(formerFolder, path));
}

/**
 * After an app's first start, adds the files that the app has created to the record of built files. Includes only built
 * code, and files that are identical in the previous version. Other files may contain visitors' data.
 */
export async function recordFilesBuiltAtFirstStart(
  appVersionFolder: string,
  previousAppVersionFolder: string | null,
): Promise<void> {
  const [recordedFiles, currentFiles] = await Promise.all([
    getBuiltFiles(appVersionFolder),
    findBuiltFiles(appVersionFolder),
  ]);
  for (const [path, file] of currentFiles) {
    const recordedFile = recordedFiles.get(path);
    const hasChanged = recordedFile?.modified !== file.modified;
    if (!hasChanged) continue;

    const isBuiltCode = BUILT_CODE.test(path);
    const isSameAsBefore =
      !isBuiltCode &&
      previousAppVersionFolder !== null &&
      (await hasSameContent(appVersionFolder, previousAppVersionFolder, path, file.size));
    if (!isBuiltCode && !isSameAsBefore) continue;
    // `isBrought` means that the build hasn't created the file. This is true for files that are missing from the
    // record, because the record was written right after the build.
    const isBrought = recordedFile ? recordedFile.isBrought : true;
    recordedFiles.set(path, { ...file, isBrought });
  }
  await writeRecord(appVersionFolder, recordedFiles);
}

/** Returns whether a file still has the content that was recorded for it. */
export async function isUnchangedSinceRecorded(
  folder: string,
  path: string,
  recordedFile: BuiltFile,
): Promise<boolean> {
  const now = await readFileStatus(join(folder, path));
  if (now?.size !== recordedFile.size) return false;
  if (now.mtimeMs === recordedFile.modified) return true;
  return (
    recordedFile.digest !== undefined && (await digestOf(folder, path)) === recordedFile.digest
  );
}

/**
 * Creates the record of built files for a version that was published before Vostrel created such records. If a file was
 * written after the version went live, assumes that the published app has changed it.
 */
export async function recordBuiltFilesOfPublishedVersion(
  appVersionFolder: string,
  publishedAtMs: number,
): Promise<void> {
  const built = await findBuiltFiles(appVersionFolder);
  for (const [path, file] of built) {
    const { ctimeMs } = await lstat(join(appVersionFolder, path));
    if (ctimeMs > publishedAtMs) built.set(path, { ...file, modified: CHANGED_BY_APP });
  }
  await writeRecord(appVersionFolder, built);
}

/**
 * Reads the record of the files that a build created. Returns null for a version that was published before Vostrel kept
 * such records.
 */
export async function readBuildRecord(folder: string): Promise<BuiltFiles | null> {
  const note = await readFile(join(folder, RECORD_FILE), 'utf8').catch(() => null);
  return note === null ? null : new Map(JSON.parse(note));
}

export const getBuiltFiles = async (versionFolder: string): Promise<BuiltFiles> =>
  (await readBuildRecord(versionFolder)) ?? findBuiltFiles(versionFolder);

/**
 * Gives access to the files of a published version. Its `has` method returns true only for files that the build has
 * created.
 */
export async function getBuiltProjectFiles(folder: string): Promise<ProjectFiles> {
  const [built, root] = await Promise.all([getBuiltFiles(folder), realpath(folder)]);
  // Resolves symbolic links, because the output folder of a build may be a link to another folder.
  const resolvePath = (path: string) => realpath(join(root, path)).catch(() => root);
  return {
    ...getProjectFiles(folder),
    async has(path) {
      const file = built.get(relative(root, await resolvePath(path)));
      return file !== undefined && !file.isBrought;
    },
  };
}
