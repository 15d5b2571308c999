import { appendFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { NOBODY } from '../../../../../../base/node/git';
import { run } from '../run';
import { notesOf } from './chat-notes';
import { WORKTREE_BRANCH_PREFIX } from './worktree-names';

/** Whoever takes one takes the newest. */
const MOST_STASHES = 20;
const STEP = /^\w+ (\w+) .*> (\d+) .*\t((?:WIP on|On) (.+?): .*)$/;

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
    const name = words.replace(/^(?:WIP on|On)/, 'Stash on');
    const env = { ...process.env, GIT_AUTHOR_DATE: `${time} +0000` };
    const parents = await run('git', ['rev-parse', `${id}^@`], checkout);
    const [base = '', index = '', ...untracked] = parents.split('\n');
    const parts = [[id, '-p', base], [index, '-p', base], ...untracked.map((part) => [part])];
    const made: string[] = [];
    for (const [part, ...parent] of parts) {
      const commit = ['commit-tree', `${part}^{tree}`, ...parent, '-m', name];
      const one = await run('git', [...NOBODY, ...commit], checkout, undefined, env);
      made.push(`${id} ${one} ${branch}`);
    }
    notes.push(...made);
    await appendFile(file, `${made.join('\n')}\n`, { mode: 0o600 });
  }
  return notes;
}

/** Those commits, but for what was stashed on these branches. */
export async function listStashed(
  checkout: string,
  branches: readonly string[],
): Promise<string[]> {
  const notes = (await noteStashes(checkout)).map((note) => note.split(' '));
  return notes.flatMap(([, made = '', branch = '']) => (branches.includes(branch) ? [] : [made]));
}
