import { type BigIntStats, lstatSync, type PathLike, type Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';

/** Returns whether an error means that nothing exists at a path. */
export const isNotFoundError = (error: unknown): boolean =>
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');

/**
 * Returns the status of a file, folder or symbolic link, or null if nothing exists at the path. Doesn't follow
 * symbolic links.
 */
export async function readFileStatus(path: PathLike): Promise<Stats | null> {
  try {
    return await lstat(path);
  } catch (error) {
    if (isNotFoundError(error)) return null;
    throw error;
  }
}

/**
 * Does the same as `readFileStatus`, but synchronously. This is faster for many files, because passing each one to
 * another thread takes longer than reading its status.
 */
export function readFileStatusSync(path: PathLike): BigIntStats | null {
  try {
    return lstatSync(path, { bigint: true });
  } catch (error) {
    if (isNotFoundError(error)) return null;
    throw error;
  }
}
