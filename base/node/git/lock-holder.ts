import { statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import { resolveCommonGitFolder } from './git-folder';
import { type GitProcess, listGitProcesses } from './git-processes';

const LOCK_ERROR = /^(?:fatal|error): .*Unable to create '(.+\.lock)': File exists[\s\S]*/m;

async function mayChangeFolder(
  targetFolder: string,
  { folder, gitFolder }: GitProcess,
): Promise<boolean> {
  if (!folder || !gitFolder) return true;
  const common = await realpath(await resolveCommonGitFolder(gitFolder));
  return [folder, common].some((each) => `${targetFolder}${sep}`.startsWith(`${each}${sep}`));
}

/**
 * Returns the running git processes that may change files in a git folder. Leaves out those that certainly work in
 * another repository, and those for which `isRelevant` returns false.
 */
export async function findGitProcessesIn(
  gitFolder: string,
  isRelevant: (git: GitProcess) => boolean,
): Promise<GitProcess[]> {
  const gits = (await listGitProcesses()).filter(isRelevant);
  if (gits.length === 0) return [];
  const targetFolder = await realpath(gitFolder);
  const mayChange = await Promise.all(
    gits.map((git) => mayChangeFolder(targetFolder, git).catch(() => true)),
  );
  return gits.filter((_, index) => mayChange[index]);
}

/** Returns the git processes that may have created a lock file, because they were already running at that time. */
export function findPossibleLockHolders(lockPath: string): Promise<GitProcess[]> {
  const made = statSync(lockPath, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return findGitProcessesIn(dirname(lockPath), ({ startedAt }) => startedAt <= made);
}

/**
 * Returns the command and process ID of the git process that may have created a lock file, or null if there is none.
 * Prefers processes that were started in `checkout`.
 */
async function findHolder(lock: string, checkout: string): Promise<string | null> {
  const gits = await findPossibleLockHolders(lock).catch(() => []);
  const holder = gits.find(({ folder }) => folder === checkout) ?? gits[0];
  if (!holder) return null;
  // Shortens the command line, because the command line of `git commit` may contain the whole commit message.
  const command = holder.command.replace(/\s+/g, ' ').slice(0, 80);
  return `“${command}” (process ${holder.pid})`;
}

/** Returns the start of an error message that names the program holding a lock file, for example "Another program". */
export const describeGitLockHolder = async (lockPath: string, checkout: string): Promise<string> =>
  (await findHolder(lockPath, checkout)) ?? 'Another program';

/**
 * Replaces git's error about a lock file with a message that names the process and says what to do. Returns other
 * messages unchanged.
 */
export async function explainLockError(message: string, checkout: string): Promise<string> {
  const [lockError, lock] = LOCK_ERROR.exec(message) ?? [];
  const who = lock && (await findHolder(lock, checkout));
  if (!lockError || !who) return message;
  return message.replace(
    lockError,
    () => `${who} is changing this repository. Wait until it has finished, then try again.`,
  );
}
