import { chmodSync, lstatSync, mkdirSync, readdirSync } from 'node:fs';
import { chmod, mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from './atomic-file';

const OWNER_ONLY_FOLDER = 0o700;
const OWNER_ONLY_FILE = 0o600;

export async function ensurePrivateDirectory(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  // Some file systems know no modes; the folder is usable all the same.
  await chmod(folder, OWNER_ONLY_FOLDER).catch(() => {});
}

/** For a place whose name everybody knows: whoever made it first could put his own files there. */
export function claimPrivateFolder(folder: string, uid = process.getuid?.()): void {
  try {
    mkdirSync(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  } catch (error) {
    // Something else may have the name.
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  const status = lstatSync(folder);
  if (!status.isDirectory() || (uid !== undefined && status.uid !== uid)) {
    throw new Error(`"${folder}" belongs to somebody else. Remove it, then try again.`);
  }
  if ((status.mode & 0o777) !== OWNER_ONLY_FOLDER) chmodSync(folder, OWNER_ONLY_FOLDER);
}

/**
 * A folder of this user alone, in one where everybody may make some: where others have its name already, it gets
 * the next. They can't take ours away, so each process finds the same one, whatever becomes of theirs.
 */
export function claimPrivateFolderIn(
  shared: string,
  name: string,
  uid = process.getuid?.(),
): string {
  const isOurs = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.uid === uid;
  const first = join(shared, name);
  let folder = first;
  if (!isOurs(first)) {
    mkdirSync(shared, { recursive: true, mode: OWNER_ONLY_FOLDER });
    const names = readdirSync(shared).filter((other) => `${other}-`.startsWith(`${name}-`));
    const taken = new Set(names.map((other) => join(shared, other)));
    const ours = [...taken].find(isOurs);
    for (let next = 2; taken.has(folder); next += 1) folder = `${first}-${next}`;
    folder = ours ?? folder;
  }
  claimPrivateFolder(folder, uid);
  return folder;
}

/** Whole or not at all, whatever happens meanwhile, and readable by its owner only. */
export const writePrivateFileAtomically = (
  path: string,
  content: string | Uint8Array,
): Promise<void> => writeFileAtomically(path, content, OWNER_ONLY_FILE);

/** Null when there is none; whatever else keeps it from being read is no absence. */
export const readFileIfPresent = (path: string): Promise<string | null> =>
  readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });

export async function removeFileIfPresent(path: string): Promise<void> {
  await rm(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
  });
}
