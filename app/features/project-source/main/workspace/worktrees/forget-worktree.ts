import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { run } from '../run';
import { listLinkedWorktrees } from './linked-worktrees';

/**
 * Makes git forget a single lost worktree, so that its branch can get another folder. Files in the old folder are kept.
 * `git worktree prune` would also forget worktrees on disks that are only disconnected.
 */
export async function forgetWorktree(folder: string, worktree: string): Promise<void> {
  if (!existsSync(worktree)) {
    await run('git', ['worktree', 'remove', '--force', worktree], folder);
    return;
  }
  // Git can't remove a worktree that has lost its link to the repository.
  const common = resolve(folder, await run('git', ['rev-parse', '--git-common-dir'], folder));
  const lost = listLinkedWorktrees(common).find(({ path }) => path === worktree);
  if (lost) await rm(lost.gitFolder, { recursive: true, force: true });
}
