import {
  assertNoUncommittedWorkLost,
  GIT_HOOK_TIMEOUT_MS,
  type GitRunOptions,
  runGit,
  withoutSecrets,
} from '../../../../../base/node/git';
import { findMissingIdentity, type GitCommitOptions } from '../publishing/commit';
import type { GithubPublishState } from '../publishing/github-publish-state';

interface MergeOptions extends Pick<GitRunOptions, 'gitPath'> {
  /** In which git reaches the branch on GitHub. */
  network: NodeJS.ProcessEnv;
  /** In whose name the merge is committed. */
  committer: Pick<GitCommitOptions, 'env' | 'resolveIdentity'>;
}

/**
 * Merges what the branch has on GitHub beyond the checkout. Answers false, with everything as it was,
 * where git can't do that by itself.
 */
export async function mergeNewerCommits(
  root: string,
  { remoteUrl, remoteName, branch }: GithubPublishState,
  { network, committer, gitPath }: MergeOptions,
): Promise<boolean> {
  const { env = process.env } = committer;
  const run = { gitPath, timeoutMs: GIT_HOOK_TIMEOUT_MS };
  const git = (...args: string[]) => runGit(args, root, { ...run, env });
  // Whoever has to merge by hand finds it there.
  const known = `refs/remotes/${remoteName}/${branch}`;
  const wanted = `+refs/heads/${branch}:${known}`;
  const quietly = ['--quiet', '--no-tags', '--no-recurse-submodules'];
  await runGit(['fetch', ...quietly, '--', remoteUrl, wanted], root, { ...run, env: network });
  // Who merges by hand would lose it, too.
  await assertNoUncommittedWorkLost(root, known);

  const identity = (await findMissingIdentity(root, { ...committer, gitPath })) ?? [];
  const flags = [
    '--quiet',
    '--ff',
    '--no-overwrite-ignore',
    '-m',
    'Merge newer commits from GitHub',
  ];
  const merge = () => git(...identity, 'merge', ...flags, known);
  try {
    // Git merges nothing while anything is staged.
    await withoutSecrets(root, merge, { gitPath });
    return true;
  } catch (error) {
    console.error('Newer commits from GitHub could not be merged:', error);
    // There is nothing to end where git refused to begin.
    await git('merge', '--abort').catch(() => {});
    return false;
  }
}
