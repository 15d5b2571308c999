import { statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import { commonFolderOf } from './git-folder';
import { listRunningGits, type RunningGit } from './running-git';

const REFUSAL = /^(?:fatal|error): .*Unable to create '(.+\.lock)': File exists[\s\S]*/m;

async function mayLockIn(place: string, { folder, gitFolder }: RunningGit): Promise<boolean> {
  if (!folder || !gitFolder) return true;
  const common = await realpath(await commonFolderOf(gitFolder));
  return [folder, common].some((each) => `${place}${sep}`.startsWith(`${each}${sep}`));
}

/** The gits that may change what lies in a folder of git's own: all but those that work in another repository. */
export async function findGitsAt(
  gitFolder: string,
  isMeant: (git: RunningGit) => boolean,
): Promise<RunningGit[]> {
  const gits = (await listRunningGits()).filter(isMeant);
  if (gits.length === 0) return [];
  const place = await realpath(gitFolder);
  const answers = await Promise.all(gits.map((git) => mayLockIn(place, git).catch(() => true)));
  return gits.filter((_, index) => answers[index]);
}

/** The gits that may have made a lock: those that ran then. */
export function findPossibleHolders(lock: string): Promise<RunningGit[]> {
  const made = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return findGitsAt(dirname(lock), ({ startedAt }) => startedAt <= made);
}

/** Which git may have made a lock in the repository of a checkout; null when none runs that could. */
async function findHolder(lock: string, checkout: string): Promise<string | null> {
  const gits = await findPossibleHolders(lock).catch(() => []);
  const holder = gits.find(({ folder }) => folder === checkout) ?? gits[0];
  if (!holder) return null;
  // A commit's command may hold its whole message.
  const command = holder.command.replace(/\s+/g, ' ').slice(0, 80);
  return `“${command}” (process ${holder.pid})`;
}

/** For a sentence that begins with whoever is at work in the repository. */
export const lockHolder = async (lock: string, checkout: string): Promise<string> =>
  (await findHolder(lock, checkout)) ?? 'Another program';

/** When another git is at work, git tells neither which one nor how to go on. Other words stay. */
export async function nameLockHolder(words: string, checkout: string): Promise<string> {
  const [refusal, lock] = REFUSAL.exec(words) ?? [];
  const who = lock && (await findHolder(lock, checkout));
  if (!refusal || !who) return words;
  return words.replace(
    refusal,
    () => `${who} is changing this repository. Wait until it has ended, then try again.`,
  );
}
