import { rmSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { commonGitFolderOf, gitFolderOf } from './git-folder';
import { findPossibleLockHolders } from './lock-holder';

/**
 * Matches the names of lock files that git creates in its folder, except those of branches. Other programs have locks
 * of their own there.
 */
const LOCK = /^(?:index|config|config\.worktree|packed-refs|shallow|[A-Z_]*HEAD)\.lock$/;

/**
 * How long a new lock is left alone. Most locks are gone after that, and programs other than git don't need one for
 * longer.
 */
const GRACE_PERIOD_MS = 1000;
const POLL_INTERVAL_MS = 50;

const readLockTime = (lock: string): number | undefined =>
  statSync(lock, { throwIfNoEntry: false })?.mtimeMs;

function isRecent(lock: string): boolean {
  const age = Date.now() - (readLockTime(lock) ?? 0);
  return age >= 0 && age < GRACE_PERIOD_MS;
}

/**
 * Removes a lock file that a killed git process has left behind, and returns whether there is no lock any more. Such a
 * file would block all further changes. It is removed only if no running git process can have created it. Its age
 * doesn't matter, because a commit holds its lock while the user writes the message.
 */
export async function removeStaleLock(lock: string): Promise<boolean> {
  // The wait is limited, because a busy git may create one lock after another.
  for (const until = Date.now() + GRACE_PERIOD_MS; isRecent(lock) && Date.now() < until; ) {
    await sleep(POLL_INTERVAL_MS);
  }
  const createdAt = readLockTime(lock);
  if (createdAt === undefined) return true;
  const holders = await findPossibleLockHolders(lock).catch(() => null);
  const isStale = !isRecent(lock) && holders?.length === 0;
  // The lock may have been released in the meantime, and another one created.
  if (isStale && readLockTime(lock) === createdAt) rmSync(lock, { force: true });
  return readLockTime(lock) === undefined;
}

const locksIn = async (folder: string): Promise<string[]> =>
  (await readdir(folder)).filter((name) => LOCK.test(name)).map((name) => join(folder, name));

/** Removes all locks that killed git processes have left in a repository, given its git folder. */
export async function removeStaleLocksIn(gitFolder: string): Promise<void> {
  const common = await commonGitFolderOf(gitFolder);
  const refs = join(common, 'refs');
  const branches = (await readdir(refs, { recursive: true }))
    .filter((name) => name.endsWith('.lock'))
    .map((name) => join(refs, name));
  const others = await Promise.all([...new Set([gitFolder, common])].map(locksIn));
  for (const lock of [...others.flat(), ...branches]) await removeStaleLock(lock);
}

/** Removes all locks that killed git processes have left in the repository of a folder, if it has one. Never throws. */
export async function removeStaleLocks(folder: string): Promise<void> {
  try {
    const gitFolder = gitFolderOf(folder);
    if (gitFolder) await removeStaleLocksIn(gitFolder);
  } catch (error) {
    // The next git command reports what is wrong there.
    console.warn(`Locks that git may have left in ${folder} could not be looked at:`, error);
  }
}
