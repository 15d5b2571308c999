import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { run } from '../run';
import { listLinkedWorktrees } from './linked-worktrees';

/**
 * Lets git forget one worktree that is lost, so that its branch can have another folder. What lies in
 * the old one stays. Git's own clean-up would also forget those on a disk that is only away.
 */
export async function forgetWorktree(folder: string, worktree: string): Promise<void> {
  if (!existsSync(worktree)) {
    await run('git', ['worktree', 'remove', '--force', worktree], folder);
    return;
  }
  // Git removes no worktree that has lost its link.
  const common = resolve(folder, await run('git', ['rev-parse', '--git-common-dir'], folder));
  const lost = listLinkedWorktrees(common).find(({ path }) => path === worktree);
  if (lost) await rm(lost.gitFolder, { recursive: true, force: true });
}
