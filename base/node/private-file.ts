import { chmodSync, lstatSync, mkdirSync, readdirSync } from 'node:fs';
import { chmod, mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from './atomic-file';

const OWNER_ONLY_FOLDER = 0o700;
const OWNER_ONLY_FILE = 0o600;

export async function ensurePrivateDirectory(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  // Ignores the error on file systems that don't support modes, because the folder can still be used.
  await chmod(folder, OWNER_ONLY_FOLDER).catch(() => {});
}

/**
 * Creates a private folder at a path that other users can predict. Throws an error if the folder belongs to another
 * user, who could have put files there.
 */
export function createOrVerifyPrivateFolder(folder: string, uid = process.getuid?.()): void {
  try {
    mkdirSync(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  const status = lstatSync(folder);
  if (!status.isDirectory() || (uid !== undefined && status.uid !== uid)) {
    throw new Error(
      `"${folder}" is not a folder, or belongs to another user. Delete it, then try again.`,
    );
  }
  if ((status.mode & 0o777) !== OWNER_ONLY_FOLDER) chmodSync(folder, OWNER_ONLY_FOLDER);
}

/**
 * Returns the path of this user's folder in the shared folder. If another user already has a folder with this name,
 * this user's folder has a number at the end, such as "name-2".
 */
function choosePrivateFolder(sharedFolder: string, name: string, uid: number | undefined): string {
  const isOurs = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.uid === uid;
  const preferredFolder = join(sharedFolder, name);
  if (isOurs(preferredFolder)) return preferredFolder;

  mkdirSync(sharedFolder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  const existingPaths = readdirSync(sharedFolder)
    .filter((entryName) => `${entryName}-`.startsWith(`${name}-`))
    .map((entryName) => join(sharedFolder, entryName));
  const ourFolder = existingPaths.find(isOurs);
  if (ourFolder) return ourFolder;

  let newFolder = preferredFolder;
  for (let number = 2; existingPaths.includes(newFolder); number += 1) {
    newFolder = `${preferredFolder}-${number}`;
  }
  return newFolder;
}

/**
 * Finds or creates a folder that belongs to this user alone, in a shared folder where everyone may create folders. If
 * another user already has a folder with this name, a number is added to the name. Later calls find the folder again,
 * even if the other user's folder is gone by then.
 */
export function findOrCreatePrivateFolderIn(
  sharedFolder: string,
  name: string,
  uid = process.getuid?.(),
): string {
  const folder = choosePrivateFolder(sharedFolder, name, uid);
  createOrVerifyPrivateFolder(folder, uid);
  return folder;
}

/**
 * Replaces a file, and lets only its owner read it. After a crash, the file has either its old or its new content.
 */
export const writePrivateFileAtomically = (
  path: string,
  content: string | Uint8Array,
): Promise<void> => writeFileAtomically(path, content, OWNER_ONLY_FILE);

/** Returns the text of a file, or null if it doesn't exist. Throws all other errors. */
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
