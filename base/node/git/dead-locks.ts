import { readFileSync, rmSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { readFileIfPresent } from '../private-file';
import { linkedGitFolder, topLevelOf } from './repository';
import { listRunningGits } from './running-git';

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
 * then on. Such a lock is removed when every git that still runs began after it was made. Its age says
 * nothing, as a commit holds one while its user writes the message. Answers whether there is no lock.
 */
export async function removeDeadLock(lock: string): Promise<boolean> {
  while (isFresh(lock)) await sleep(PAUSE_MS);
  const made = madeAt(lock);
  if (made === undefined) return true;
  const gits = await listRunningGits().catch(() => null);
  const isDead = gits?.every(({ startedAt }) => startedAt > made);
  // Whoever held it may be done meanwhile, and the lock be another one.
  if (isDead && madeAt(lock) === made) rmSync(lock, { force: true });
  return madeAt(lock) === undefined;
}

/** Of a checkout, of a folder in one, or of git's own folder; null where there is no repository. */
function gitFolderOf(folder: string): string | null {
  const topLevel = topLevelOf(folder);
  const entry = join(topLevel, '.git');
  const found = statSync(entry, { throwIfNoEntry: false });
  if (!found) return null;
  return found.isFile() ? linkedGitFolder(topLevel, readFileSync(entry, 'utf8')) : entry;
}

const locksIn = async (folder: string): Promise<string[]> =>
  (await readdir(folder)).filter((name) => LOCK.test(name)).map((name) => join(folder, name));

async function findLocks(own: string): Promise<string[]> {
  const common = resolve(own, (await readFileIfPresent(join(own, 'commondir')))?.trim() ?? '');
  const refs = join(common, 'refs');
  const branches = (await readdir(refs, { recursive: true }))
    .filter((name) => name.endsWith('.lock'))
    .map((name) => join(refs, name));
  const folders = [...new Set([own, common])];
  return [...(await Promise.all(folders.map(locksIn))).flat(), ...branches];
}

/** Removes what killed gits have left locked in the repository of a folder. It never fails. */
export async function removeDeadLocks(folder: string): Promise<void> {
  try {
    const own = gitFolderOf(folder);
    if (own) for (const lock of await findLocks(own)) await removeDeadLock(lock);
  } catch (error) {
    // Git itself says what is wrong there.
    console.warn(`Locks that git may have left in ${folder} could not be looked at:`, error);
  }
}
