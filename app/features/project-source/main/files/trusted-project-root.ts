import { statSync } from 'node:fs';
import { canonicalPathIdentity } from '../../../../../base/node/canonical-path';

/**
 * The path of a trusted folder, and the device and inode numbers that identify the folder. Another folder at the same
 * path has different numbers.
 */
export interface TrustedProjectRoot {
  /** The path with all symbolic links resolved. */
  path: string;
  dev: number;
  ino: number;
}

/** Proof that an operation has just checked a folder, which allows the folder to be trusted. */
export interface ProjectRootApproval {
  root: TrustedProjectRoot;
  /** Returns false if the account, its session or the user's choice of the folder has changed since the check. */
  isCurrent: () => boolean;
}

/** Returns the current path and identity of a folder, or null if it doesn't exist. */
export function readRealPathAndInode(path: string): TrustedProjectRoot | null {
  try {
    const { realPath } = canonicalPathIdentity(path);
    if (!realPath) return null;
    const { dev, ino } = statSync(realPath);
    return { path: realPath, dev, ino };
  } catch {
    return null;
  }
}
