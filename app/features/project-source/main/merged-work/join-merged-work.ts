import { succeeds } from '../../../../../base/common/succeeds';
import {
  GIT_HOOK_TIMEOUT_MS,
  getRepositoryForMerge,
  hasGitCommandSucceeded,
  isLastSquashMergeNewerThanMergeBase,
  mergeTrees,
  runGit,
} from '../../../../../base/node/git';
import type { PullRequestInfo } from '../../contract/pull-requests';
import type { PinnedRemote } from '../custody/pinned-remote';
import { findMissingIdentity, type GitCommitOptions } from '../publishing/commit';
import { fastForward } from './follow-branch';
import { followSubmodules } from './follow-submodules';
import { freshlyFetchedTrunkCommit } from './merge-remote';
import { headOfMerged } from './merged-head';

interface MergedWork {
  /** The latest pull request from the checkout's branch that was merged into the main branch. */
  merged: Pick<PullRequestInfo, 'number' | 'headSha'>;
  remote: PinnedRemote;
  trunk: string;
  /** The commit of the remote's main branch, if the caller has just read it. */
  trunkCommit?: string;
}

async function mergeMainBranch(
  root: string,
  { merged: pullRequest, remote, trunk: name, trunkCommit = '' }: MergedWork,
  resolveIdentity: GitCommitOptions['resolveIdentity'],
): Promise<void> {
  const git = (...args: string[]) => runGit(args, root, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const contains = (commit: string, other: string) =>
    hasGitCommandSucceeded(git('merge-base', '--is-ancestor', other, commit));
  const tip = await git('rev-parse', 'HEAD');
  const known = await headOfMerged(root, remote, pullRequest);
  if (!known || (await contains(known, tip))) return;
  const isHere = trunkCommit && (await succeeds(git('cat-file', '-e', trunkCommit)));
  const trunk = isHere ? trunkCommit : await freshlyFetchedTrunkCommit(root, remote, name);
  if ((await contains(tip, trunk)) || (await contains(trunk, known))) return;

  const [commits, repository] = [
    { base: trunk, head: tip, known },
    await getRepositoryForMerge(root),
  ];
  if (!(await isLastSquashMergeNewerThanMergeBase(repository, commits))) return;
  const merged = await mergeTrees(repository, commits);
  if ('conflicts' in merged) return;
  const identity = (await findMissingIdentity(root, { resolveIdentity })) ?? [];
  const both = ['-p', tip, '-p', trunk, '-m', 'Go on from the merged pull request'];
  await fastForward(root, await git(...identity, 'commit-tree', merged.tree, ...both));
  await followSubmodules(root, tip);
  // Updates the remote-tracking branch. Otherwise, all new commits of the main branch would count as changes of this
  // branch.
  await git('update-ref', `refs/remotes/${remote.name}/${name}`, trunk);
}

/**
 * Merges the main branch into a branch whose pull request was merged, so that work can continue there. After a squash
 * merge, git doesn't know that both contain the same changes. It would report conflicts in the same lines, and bring
 * back changes that were reverted on the main branch. If there are real conflicts, the branch stays as it is.
 */
export const joinMergedWork = (...work: Parameters<typeof mergeMainBranch>): Promise<void> =>
  mergeMainBranch(...work).catch((error) => {
    console.warn('[pull-requests] a branch could not go on from its merged work:', error);
  });
