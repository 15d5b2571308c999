import { succeeds } from '../../../../../base/common/succeeds';
import {
  GIT_HOOK_TIMEOUT_MS,
  getRepositoryForMerge,
  hasGitCommandSucceeded,
  mergeTrees,
  runGit,
  wasLatestMergeSquashed,
} from '../../../../../base/node/git';
import type { PullRequestInfo } from '../../contract/pull-requests';
import type { PinnedRemote } from '../custody/pinned-remote';
import { findAuthorOptionsForCommit, type GitCommitOptions } from '../publishing/commit';
import { fastForward } from './fast-forward';
import { fetchMergedPullRequestHead } from './last-merged-commit';
import { freshlyFetchedTrunkCommit } from './merge-remote';
import { updateSubmodules } from './update-submodules';

interface MergedWork {
  /** Among the pull requests from the checkout's branch, the latest one that was merged into the main branch. */
  merged: Pick<PullRequestInfo, 'number' | 'headSha'>;
  remote: PinnedRemote;
  trunk: string;
  /** The commit of the remote's main branch, if the caller has just read it. */
  mainCommit?: string;
}

/**
 * Merges the main branch into a branch whose pull request was merged, so that work can continue on that branch. After a
 * squash merge, git doesn't recognize that both branches contain the same changes. An ordinary merge would therefore
 * report conflicts in these changes, and bring back changes that were reverted on the main branch. If there are real
 * conflicts, the branch stays as it is.
 */
async function mergeMainBranch(
  root: string,
  { merged: pullRequest, remote, trunk: mainBranch, mainCommit: knownMainCommit = '' }: MergedWork,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, root, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const contains = (commit: string, ancestor: string) =>
    hasGitCommandSucceeded(git('merge-base', '--is-ancestor', ancestor, commit));

  const branchCommit = await git('rev-parse', 'HEAD');
  const pullRequestCommit = await fetchMergedPullRequestHead(root, remote, pullRequest);
  // Does nothing if the branch has no new commits since the pull request.
  if (!pullRequestCommit || (await contains(pullRequestCommit, branchCommit))) return;

  const isFetched = knownMainCommit && (await succeeds(git('cat-file', '-e', knownMainCommit)));
  const mainCommit = isFetched
    ? knownMainCommit
    : await freshlyFetchedTrunkCommit(root, remote, mainBranch);
  // Does nothing if this branch already contains the main branch. Also does nothing if the pull request was merged with
  // a regular (non-squash) merge, because git recognizes such merges without help.
  if (await contains(branchCommit, mainCommit)) return;
  if (await contains(mainCommit, pullRequestCommit)) return;

  const commits = {
    base: mainCommit,
    head: branchCommit,
    lastSquashMergedCommit: pullRequestCommit,
  };
  const repository = await getRepositoryForMerge(root);
  if (!(await wasLatestMergeSquashed(repository, commits))) return;
  const merged = await mergeTrees(repository, commits);
  if ('conflicts' in merged) return;

  const identity = (await findAuthorOptionsForCommit(root, { resolveIdentity })) ?? [];
  const parents = ['-p', branchCommit, '-p', mainCommit];
  const message = ['-m', `Merge ${mainBranch}, which contains this branch's merged pull request`];
  const mergeCommit = await git(...identity, 'commit-tree', merged.tree, ...parents, ...message);
  await fastForward(root, mergeCommit);
  await updateSubmodules(root, branchCommit);
  // Updates the remote-tracking branch of the main branch. Otherwise, all new commits of the main branch would count as
  // changes of the checked-out branch.
  await git('update-ref', `refs/remotes/${remote.name}/${mainBranch}`, mainCommit);
}

/** Calls `mergeMainBranch`, and only logs a failure, because work can continue on the branch without the merge. */
export const tryMergeMainBranch = (
  root: string,
  work: MergedWork,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<void> =>
  mergeMainBranch(root, work, resolveIdentity).catch((error) => {
    console.warn('[pull-requests] merged work could not be joined to its branch:', error);
  });
