import { statSync } from 'node:fs';
import { listRunningGits } from './running-git';

const REFUSAL = /^(?:fatal|error): .*Unable to create '(.+\.lock)': File exists.*/ms;

/** Which git may have made a lock in the repository of a checkout; null when none runs that could. */
async function findHolder(lock: string, checkout: string): Promise<string | null> {
  const made = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const gits = (await listRunningGits().catch(() => [])).filter((git) => git.startedAt <= made);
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
