import type { Stats } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { isPathInsideRoot, sameFileIdentity } from '../../../../../base/node/file-identity';
import type { TrustedProjectRoot } from './trusted-project-root';

/**
 * A folder whose files may be used. A string contains only the folder's path. A `TrustedProjectRoot` also identifies
 * the folder itself, so that the application notices if another folder has taken its place.
 */
export type AllowedRoot = TrustedProjectRoot | string;

const pathOf = (root: AllowedRoot) => (typeof root === 'string' ? root : root.path);

/** Returns the root's file status, or null if it is no longer the folder that was trusted. */
async function readLiveRoot(root: AllowedRoot): Promise<Stats | null> {
  const status = await lstat(pathOf(root)).catch(() => null);
  if (!status?.isDirectory()) return null;
  return typeof root === 'string' || sameFileIdentity(status, root) ? status : null;
}

/** Returns the root's real path, or null if it is no longer the folder that was trusted. */
export async function resolveLiveTrustedRoot(root: AllowedRoot): Promise<string | null> {
  const status = await readLiveRoot(root);
  if (!status) return null;
  try {
    const realPath = await realpath(pathOf(root));
    return sameFileIdentity(await stat(realPath), status) ? realPath : null;
  } catch {
    return null;
  }
}

/**
 * Checks whether a real path is an allowed root or inside of one. Roots that were moved or replaced since they became
 * trusted don't count.
 */
export async function isDirectoryAllowedByLiveRoot(
  realDirectory: string,
  allowedRoots: Iterable<AllowedRoot>,
): Promise<boolean> {
  const roots = [...allowedRoots];
  const rootsAbove = roots.filter((root) => isPathInsideRoot(pathOf(root), realDirectory));
  for (const root of rootsAbove) {
    if (await readLiveRoot(root)) return true;
  }
  // The path of a root may contain symbolic links, so this compares the real paths.
  for (const root of roots) {
    const realPath = await resolveLiveTrustedRoot(root);
    if (realPath !== null && isPathInsideRoot(realPath, realDirectory)) return true;
  }
  return false;
}
