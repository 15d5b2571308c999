import {
  areGitHooksDisabled,
  GIT_HOOK_TIMEOUT_MS,
  runGitCommand,
} from '../../../../../../base/node/git';

/** The commit ID that git passes to the hook if a worktree had no commit before. */
const NO_COMMIT = '0'.repeat(40);

/**
 * Runs the project's post-checkout hook, as git does for a new worktree. If the hook fails, the worktree is used
 * anyway.
 */
export async function runPostCheckoutHook(worktree: string, commit: string | null): Promise<void> {
  if (!commit || areGitHooksDisabled()) return;
  const git = (...args: string[]) =>
    runGitCommand(args, worktree, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const hook = ['hook', 'run', '--ignore-missing', 'post-checkout', '--', NO_COMMIT, commit, '1'];
  let result = await git(...hook);
  // `git hook` requires Git 2.36. With older versions, run `git checkout` instead, which also runs the hook.
  if (/is not a git command/.test(result.stderr)) result = await git('checkout', '--quiet');
  if (result.code !== 0) {
    console.warn('[worktrees] The post-checkout hook failed:', result.stderr.trim());
  }
}
