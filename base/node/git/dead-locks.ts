import { rmSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { commonFolderOf, gitFolderOf } from './git-folder';
import { findPossibleHolders } from './lock-holder';

/** What git locks in its folder, besides the branches; other programs have locks of their own there. */
const LOCK = /^(?:index|config|config\.worktree|packed-refs|shallow|[A-Z_]*HEAD)\.lock$/;

/** Most locks are gone after it. It is also all that programs other than git need. */
const MOMENT_MS = 1000;
const PAUSE_MS = 50;

const madeAt = (lock: string): number | undefined =>
  statSync(lock, { throwIfNoEntry: false })?.mtimeMs;

function isFresh(lock: string): boolean {
  const age = Date.now() - (madeAt(lock) ?? 0);
  return age >= 0 && age < MOMENT_MS;
}

/**
 * Git locks what it changes by a file, which stays when git is killed: nothing could be changed from
 * then on. Such a lock is removed when no git runs that may have made it. Its age says nothing, as a
 * commit holds one while its user writes the message. Answers whether there is no lock.
 */
export async function removeDeadLock(lock: string): Promise<boolean> {
  // Where git is busy, another lock may take its place again and again.
  for (const until = Date.now() + MOMENT_MS; isFresh(lock) && Date.now() < until; ) {
    await sleep(PAUSE_MS);
  }
  const made = madeAt(lock);
  if (made === undefined) return true;
  const holders = await findPossibleHolders(lock).catch(() => null);
  const isDead = !isFresh(lock) && holders?.length === 0;
  // Whoever held it may be done meanwhile, and the lock be another one.
  if (isDead && madeAt(lock) === made) rmSync(lock, { force: true });
  return madeAt(lock) === undefined;
}

const locksIn = async (folder: string): Promise<string[]> =>
  (await readdir(folder)).filter((name) => LOCK.test(name)).map((name) => join(folder, name));

/** Removes what killed gits have left locked in a repository, given git's own folder of it. */
export async function removeDeadLocksIn(gitFolder: string): Promise<void> {
  const common = await commonFolderOf(gitFolder);
  const refs = join(common, 'refs');
  const branches = (await readdir(refs, { recursive: true }))
    .filter((name) => name.endsWith('.lock'))
    .map((name) => join(refs, name));
  const others = await Promise.all([...new Set([gitFolder, common])].map(locksIn));
  for (const lock of [...others.flat(), ...branches]) await removeDeadLock(lock);
}

/** Removes what killed gits have left locked in the repository of a folder, if it has one. It never fails. */
export async function removeDeadLocks(folder: string): Promise<void> {
  try {
    const gitFolder = gitFolderOf(folder);
    if (gitFolder) await removeDeadLocksIn(gitFolder);
  } catch (error) {
    // Git itself says what is wrong there.
    console.warn(`Locks that git may have left in ${folder} could not be looked at:`, error);
  }
}
