import { existsSync } from 'node:fs';
import { readdir, readFile, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { run } from '../run';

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
  const all = join(common, 'worktrees');
  for (const name of await readdir(all)) {
    const link = await readFile(join(all, name, 'gitdir'), 'utf8').catch(() => '');
    const isIt = link && dirname(resolve(all, name, link.trim())) === worktree;
    if (isIt) await rm(join(all, name), { recursive: true, force: true });
  }
}
