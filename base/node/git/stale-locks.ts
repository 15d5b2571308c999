import { rmSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findGitFolder, resolveCommonGitFolder } from './git-folder';
import { findPossibleLockHolders } from './lock-holder';

/**
 * Matches the names of the lock files that git creates directly in a git folder. All other lock files are kept, because
 * they may belong to other programs.
 */
const LOCK = /^(?:index|config|config\.worktree|packed-refs|shallow|[A-Z_]*HEAD)\.lock$/;

/** How long to wait for a new lock file to disappear. Most locks are released by then. */
const GRACE_PERIOD_MS = 1000;
const POLL_INTERVAL_MS = 50;

const readLockTime = (lock: string): number | undefined =>
  statSync(lock, { throwIfNoEntry: false })?.mtimeMs;

function isRecent(lock: string): boolean {
  const age = Date.now() - (readLockTime(lock) ?? 0);
  return age >= 0 && age < GRACE_PERIOD_MS;
}

/**
 * Deletes a lock file that a killed git process has left behind, because it would block all further changes. Keeps the
 * lock file if a running git process may have created it. Even an old lock file may still be in use, because a commit
 * keeps its lock while the user writes the message. Returns whether the lock file no longer exists.
 */
export async function removeStaleLock(lockPath: string): Promise<boolean> {
  const deadline = Date.now() + GRACE_PERIOD_MS;
  while (isRecent(lockPath) && Date.now() < deadline) await sleep(POLL_INTERVAL_MS);
  const createdAt = readLockTime(lockPath);
  if (createdAt === undefined) return true;
  const holders = await findPossibleLockHolders(lockPath).catch(() => null);
  const isStale = !isRecent(lockPath) && holders?.length === 0;
  // Compares the lock's creation times, because git may have released the stale lock in the meantime and created a new
  // one.
  if (isStale && readLockTime(lockPath) === createdAt) rmSync(lockPath, { force: true });
  return readLockTime(lockPath) === undefined;
}

const locksIn = async (folder: string): Promise<string[]> =>
  (await readdir(folder)).filter((name) => LOCK.test(name)).map((name) => join(folder, name));

/** Removes the lock files of killed git processes from a repository. */
export async function removeStaleLocksInGitFolder(gitFolder: string): Promise<void> {
  const common = await resolveCommonGitFolder(gitFolder);
  const refs = join(common, 'refs');
  const branches = (await readdir(refs, { recursive: true }))
    .filter((name) => name.endsWith('.lock'))
    .map((name) => join(refs, name));
  const otherLocks = await Promise.all([...new Set([gitFolder, common])].map(locksIn));
  for (const lock of [...otherLocks.flat(), ...branches]) await removeStaleLock(lock);
}

/** Removes all locks that killed git processes have left in the repository of a folder, if it has one. Never throws. */
export async function removeStaleGitLocks(folder: string): Promise<void> {
  try {
    const gitFolder = findGitFolder(folder);
    if (gitFolder) await removeStaleLocksInGitFolder(gitFolder);
  } catch (error) {
    // Ignores the error, because the next git command will fail with a better message.
    console.warn(`Could not check ${folder} for lock files that git left behind:`, error);
  }
}
