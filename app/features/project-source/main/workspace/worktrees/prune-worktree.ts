import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { run } from '../run-command';
import { listLinkedWorktrees } from './linked-worktrees';

/**
 * Removes git's record of a worktree whose folder is missing, so that its branch can be checked out elsewhere. Doesn't
 * use `git worktree prune`, because that would also remove worktrees on disks that are only disconnected.
 */
export async function pruneLostWorktree(folder: string, worktree: string): Promise<void> {
  if (!existsSync(worktree)) {
    await run('git', ['worktree', 'remove', '--force', worktree], folder);
    return;
  }
  // `git worktree remove` fails if the worktree's `.git` file is missing, so its entry in `.git/worktrees` is deleted
  // directly.
  const common = resolve(folder, await run('git', ['rev-parse', '--git-common-dir'], folder));
  const record = listLinkedWorktrees(common).find(({ path }) => path === worktree);
  if (record) await rm(record.gitFolder, { recursive: true, force: true });
}
