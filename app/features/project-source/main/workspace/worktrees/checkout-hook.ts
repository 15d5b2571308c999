import { areHooksOff, GIT_HOOK_TIMEOUT_MS, runGitCommand } from '../../../../../../base/node/git';

/** The id that git names for a worktree that had no commit before. */
const NOTHING = '0'.repeat(40);

/**
 * Runs what the project does after a checkout, as git would for a new worktree. However it ends, the
 * worktree has its files.
 */
export async function runCheckoutHook(worktree: string, head: string | null): Promise<void> {
  if (!head || areHooksOff()) return;
  const git = (...args: string[]) =>
    runGitCommand(args, worktree, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const hook = ['hook', 'run', '--ignore-missing', 'post-checkout', '--', NOTHING, head, '1'];
  let result = await git(...hook);
  // Versions before 2.36 run it with a checkout alone.
  if (/is not a git command/.test(result.stderr)) result = await git('checkout', '--quiet');
  if (result.code !== 0) {
    console.warn('[worktrees] The post-checkout hook failed:', result.stderr.trim());
  }
}
