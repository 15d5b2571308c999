import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { checkedOutBranch } from '../branch-names';
import { run } from '../run';
import { notesOf } from './chat-notes';
import { WORKTREE_BRANCH_PREFIX } from './worktree-names';

const NOBODY = ['-c', 'user.name=Vostrel', '-c', 'user.email=vostrel@localhost'];

const readLines = async (file: string): Promise<string[]> =>
  (await readFile(file, 'utf8').catch(() => '')).split('\n').filter(Boolean);

/**
 * What the user has stashed, as usual commits. All worktrees share one stash: `git stash pop` brings an agent his
 * work where it had nothing to put there itself, and git then knows nothing of it any more.
 */
export async function noteStashes(worktree: string): Promise<string[]> {
  const notes = notesOf(worktree);
  const file = join(notes, 'stashes');
  const noted = await readLines(file);
  const log = await readLines(join(dirname(dirname(notes)), 'logs/refs/stash'));
  const branch = log.length > 0 && (await checkedOutBranch(worktree));
  for (const step of log) {
    const [, id = '', time, words = '', from = ''] =
      /^\w+ (\w+) .*> (\d+) .*\t((?:WIP on|On) (.+?): .*)$/.exec(step) ?? [];
    const isOfChat = from === branch || from.startsWith(WORKTREE_BRANCH_PREFIX);
    if (!id || isOfChat || noted.some((note) => note.startsWith(id))) continue;
    const commit = ['commit-tree', `${id}^{tree}`, '-p', `${id}^`, '-m', words];
    const env = { ...process.env, GIT_AUTHOR_DATE: `${time} +0000` };
    const made = await run('git', [...NOBODY, ...commit], worktree, undefined, env);
    await mkdir(notes, { recursive: true, mode: 0o700 });
    await appendFile(file, `${id} ${made}\n`, { mode: 0o600 });
    noted.push(`${id} ${made}`);
  }
  return noted.flatMap((note) => note.split(' '));
}
