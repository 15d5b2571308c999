import { appendFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { run } from '../run';
import { notesOf } from './chat-notes';
import { WORKTREE_BRANCH_PREFIX } from './worktree-names';

/** Whoever takes one takes the newest. */
const MOST_STASHES = 20;
const NOBODY = ['-c', 'user.name=Vostrel', '-c', 'user.email=vostrel@localhost'];
const STEP = /^\w+ (\w+) .*> (\d+) .*\t((?:WIP on|On) (.+?): .*)$/;

/** So the user is told of them: git's own names for the parts of one say less. */
const STASHED = 'Stash on';
export const nameStashed = (subject: string): string =>
  subject.replace(/^(?:untracked files|index) on(?= .+: [0-9a-f]{7,} )/, STASHED);

const readLines = async (file: string): Promise<string[]> =>
  (await readFile(file, 'utf8').catch(() => '')).split('\n').filter(Boolean);

/**
 * Notes what the user has stashed, as usual commits. All worktrees share one stash: `git stash pop` brings an agent
 * his work where it had nothing to put there itself, and git then knows nothing of it any more.
 */
export async function noteStashes(checkout: string): Promise<string[]> {
  const common = dirname(dirname(notesOf(checkout)));
  const file = join(common, 'vostrel-stashes');
  const notes = await readLines(file);
  for (const step of (await readLines(join(common, 'logs/refs/stash'))).slice(-MOST_STASHES)) {
    const [, id = '', time, words = '', branch = ''] = STEP.exec(step) ?? [];
    const isHis = id && !branch.startsWith(WORKTREE_BRANCH_PREFIX);
    if (!isHis || notes.some((note) => note.startsWith(id))) continue;
    const name = words.replace(/^(?:WIP on|On)/, STASHED);
    const commit = ['commit-tree', `${id}^{tree}`, '-p', `${id}^`, '-m', name];
    const env = { ...process.env, GIT_AUTHOR_DATE: `${time} +0000` };
    const made = await run('git', [...NOBODY, ...commit], checkout, undefined, env);
    notes.push(`${id} ${made} ${branch}`);
    await appendFile(file, `${notes.at(-1)}\n`, { mode: 0o600 });
  }
  return notes;
}

/** Those commits, but for what was stashed on these branches. */
export async function listStashed(
  checkout: string,
  branches: readonly string[],
): Promise<string[]> {
  const notes = (await noteStashes(checkout)).map((note) => note.split(' '));
  return notes.flatMap(([id = '', made = '', branch = '']) =>
    branches.includes(branch) ? [] : [id, made],
  );
}
