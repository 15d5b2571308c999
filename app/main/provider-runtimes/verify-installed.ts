import { lstat } from 'node:fs/promises';
import { dirname, isAbsolute, resolve, sep } from 'node:path';
import { getSha256OfFile } from '../../../base/node/file-digest';
import type { ProviderRuntime } from './runtime-manifest';

/** Returns the absolute path of a file that the manifest lists. Throws an error if the path is outside the folder. */
export function containedPath(root: string, relativePath: string): string {
  const folder = resolve(root);
  const path = resolve(folder, relativePath);
  if (!relativePath || isAbsolute(relativePath) || !path.startsWith(folder + sep)) {
    throw new Error('Invalid pinned runtime path');
  }
  return path;
}

export const isFolderAndNotSymlink = async (path: string): Promise<boolean> =>
  (await lstat(path)).isDirectory();

async function isInRealFolders(path: string, root: string): Promise<boolean> {
  for (let folder = dirname(path); folder !== root; folder = dirname(folder)) {
    if (!(await isFolderAndNotSymlink(folder))) return false;
  }
  return true;
}

/** Returns whether the folder contains all listed files unchanged. Other files are allowed. */
export async function verifyInstalled(
  folder: string,
  { files }: Pick<ProviderRuntime, 'files'>,
): Promise<boolean> {
  try {
    const root = resolve(folder);
    if (!(await isFolderAndNotSymlink(root))) return false;
    for (const file of files) {
      const path = containedPath(root, file.path);
      const status = await lstat(path);
      const isAsListed =
        status.isFile() && status.size === file.size && (status.mode & 0o777) === file.mode;
      if (!isAsListed || !(await isInRealFolders(path, root))) return false;
      if ((await getSha256OfFile(path)) !== file.sha256) return false;
    }
    return true;
  } catch {
    return false;
  }
}
