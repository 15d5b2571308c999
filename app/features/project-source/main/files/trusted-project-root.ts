import { statSync } from 'node:fs';
import { canonicalPathIdentity } from '../../../../../base/node/canonical-path';

/** A folder as it was when it was trusted; one that takes its place later has other numbers. */
export interface TrustedProjectRoot {
  /** Without links. */
  path: string;
  dev: number;
  ino: number;
}

/** What a step that has just looked at a folder vouches for. */
export interface ProjectRootApproval {
  root: TrustedProjectRoot;
  /** Whether what the step rests on still holds: the account, its session, the user's choice. */
  isCurrent: () => boolean;
}

/** The folder as it is now; null when there is none. */
export function readProjectRoot(path: string): TrustedProjectRoot | null {
  try {
    const { realPath } = canonicalPathIdentity(path);
    if (!realPath) return null;
    const { dev, ino } = statSync(realPath);
    return { path: realPath, dev, ino };
  } catch {
    return null;
  }
}
