import {
  assertNoUncommittedWorkWouldBeLost,
  commitWithoutNewEnvFiles,
  GIT_HOOK_TIMEOUT_MS,
  type GitRunOptions,
  runGit,
} from '../../../../../base/node/git';
import { findAuthorOptionsForCommit, type GitCommitOptions } from '../publishing/commit';
import type { GithubPublishState } from '../publishing/github-publish-state';

interface MergeOptions extends Pick<GitRunOptions, 'gitPath'> {
  /** The environment in which git can access the branch on GitHub. */
  network: NodeJS.ProcessEnv;
  /** How to determine the author of merge commits. */
  committer: Pick<GitCommitOptions, 'env' | 'resolveIdentity'>;
}

/**
 * Merges commits that the branch has on GitHub, but not on this computer. If they conflict, returns false and changes
 * nothing.
 */
export async function mergeNewCommitsFromGitHub(
  root: string,
  { remoteUrl, remoteName, branch }: GithubPublishState,
  { network, committer, gitPath }: MergeOptions,
): Promise<boolean> {
  const { env = process.env } = committer;
  const runOptions = { gitPath, timeoutMs: GIT_HOOK_TIMEOUT_MS };
  const git = (...args: string[]) => runGit(args, root, { ...runOptions, env });
  // Fetches into a remote-tracking branch, so that the user can run `git merge` if this merge fails.
  const trackingRef = `refs/remotes/${remoteName}/${branch}`;
  const refspec = `+refs/heads/${branch}:${trackingRef}`;
  const flags = ['--quiet', '--no-tags', '--no-recurse-submodules'];
  await runGit(['fetch', ...flags, '--', remoteUrl, refspec], root, {
    ...runOptions,
    env: network,
  });
  // Throws if the merge would overwrite uncommitted files. Returning false isn't enough here: the user would be told to
  // run `git merge`, which would overwrite these files as well.
  await assertNoUncommittedWorkWouldBeLost(root, trackingRef);

  const identity = (await findAuthorOptionsForCommit(root, { ...committer, gitPath })) ?? [];
  const mergeFlags = [
    '--quiet',
    '--ff',
    '--no-overwrite-ignore',
    '-m',
    'Merge newer commits from GitHub',
  ];
  const merge = () => git(...identity, 'merge', ...mergeFlags, trackingRef);
  try {
    // Keeps new files with secrets out of the index until the merge is done, because git refuses to merge while
    // anything is staged.
    await commitWithoutNewEnvFiles(root, merge, { gitPath });
    return true;
  } catch (error) {
    console.error('Newer commits from GitHub could not be merged:', error);
    // Ignores an error, because there is nothing to abort if git has refused to start the merge.
    await git('merge', '--abort').catch(() => {});
    return false;
  }
}
