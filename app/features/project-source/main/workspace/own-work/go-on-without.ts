import { GIT_HOOK_TIMEOUT_MS, ifNothing, runGit } from '../../../../../../base/node/git';

/** How a chat goes on without the commits of its user up to this one, on his branch as it is now. */
const rebaseArgs = (branch: string, last: string) => [
  'rebase',
  '--onto',
  branch,
  last,
  '--autostash',
];

export const rebaseWithout = (branch: string, last: string): string =>
  ['git', ...rebaseArgs(branch, last.slice(0, 10))].join(' ');

/** Does so. Fails where that conflicts with the chat's work, which is then as it was. */
export async function goOnWithout(
  worktree: string,
  branch: string,
  last: string,
  identity: readonly string[] = [],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, worktree, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const readStash = () =>
    git('rev-parse', '--verify', '--quiet', 'refs/stash').catch(ifNothing(''));
  const [before, stash] = [await git('rev-parse', 'HEAD'), await readStash()];
  try {
    await git(...identity, ...rebaseArgs(branch, last));
  } catch (error) {
    await git('rebase', '--abort').catch(() => {});
    throw error;
  }
  // Git keeps there what lay open, and no longer fits.
  if ((await readStash()) === stash) return;
  await git('reset', '--hard', '--quiet', before);
  await git('stash', 'pop', '--index', '--quiet');
  throw new Error('What lies open in this chat conflicts with it.');
}
