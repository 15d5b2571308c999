import { constants } from 'node:fs';
import { open, realpath, stat } from 'node:fs/promises';
import {
  isPathInsideRoot,
  OPEN_AS_IT_IS,
  sameFileIdentity,
} from '../../../../../base/node/file-identity';
import type { TrustedProjectRoot } from './trusted-project-root';

/** A folder whose files may be used: one that was trusted as it was then, or just a path. */
export type AllowedRoot = TrustedProjectRoot | string;

/** The root's real path, as long as it is still the folder that was trusted. */
export async function resolveLiveTrustedRoot(root: AllowedRoot): Promise<string | null> {
  const path = typeof root === 'string' ? root : root.path;
  try {
    const handle = await open(path, constants.O_RDONLY | OPEN_AS_IT_IS);
    try {
      const [status, realPath] = await Promise.all([handle.stat(), realpath(path)]);
      if (!status.isDirectory()) return null;
      if (typeof root !== 'string' && !sameFileIdentity(status, root)) return null;
      return sameFileIdentity(await stat(realPath), status) ? realPath : null;
    } finally {
      await handle.close();
    }
  } catch {
    return null;
  }
}

export async function isDirectoryAllowedByLiveRoot(
  realDirectory: string,
  allowedRoots: Iterable<AllowedRoot>,
): Promise<boolean> {
  for (const root of allowedRoots) {
    const live = await resolveLiveTrustedRoot(root);
    if (live !== null && isPathInsideRoot(live, realDirectory)) return true;
  }
  return false;
}
