import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import type { LinkedPullRequest } from './linked-pull-requests';
import type { PullRequestDetails } from './use-pull-request';

export interface CheckoutStatus {
  view: GitActionView;
  /** The worktree in which the chat currently works. */
  activeWorktreeId: string | null;
  hasUncommittedChanges: boolean;
}

/**
 * Returns whether the pull request belongs to the checkout, and what the checkout contains that isn't in the pull
 * request yet: uncommitted changes, commits or nothing. Ignores uncommitted changes that the user has left out.
 */
export function findChangesMissingFromPullRequest(
  { number, linkedUrl, url, worktreeId }: LinkedPullRequest,
  { view, activeWorktreeId, hasUncommittedChanges }: CheckoutStatus,
): { belongsToCheckout: boolean; missing: 'changes' | 'commits' | null } {
  const { scopedPrInfo: checkoutPullRequest, publishState } = view;
  const isOfWorktree = worktreeId === null || worktreeId === activeWorktreeId;
  const belongsToCheckout =
    isOfWorktree &&
    checkoutPullRequest?.number === number &&
    [linkedUrl, url].includes(checkoutPullRequest.url);
  if (!belongsToCheckout || !publishState) return { belongsToCheckout, missing: null };
  const { ahead, areChangesKeptUncommitted, hasUpstream, localHeadSha } = publishState;
  if (hasUncommittedChanges && !areChangesKeptUncommitted)
    return { belongsToCheckout, missing: 'changes' };

  const { headSha } = checkoutPullRequest;
  if (headSha && headSha === localHeadSha) return { belongsToCheckout, missing: null };
  // Without an upstream branch, git can't count unpushed commits. If the pull request's latest commit is known, it
  // isn't the checkout's latest commit at this point. So there must be unpushed commits.
  const isAhead = hasUpstream ? ahead > 0 : Boolean(headSha);
  return { belongsToCheckout, missing: isAhead ? 'commits' : null };
}

/** Returns whether the pull request has conflicts with its base branch. */
export const needsPullRequestSync = ({
  state,
  mergeable,
  mergeableState,
}: Pick<PullRequestDetails, 'state' | 'mergeable' | 'mergeableState'>): boolean =>
  state === 'Open' && (mergeable === false || mergeableState === 'dirty');

/**
 * Returns whether a new pull request can be created, which requires that the chat's branch has changes that aren't in a
 * pull request yet.
 */
export function canCreatePullRequest(view: GitActionView, commitCount: number): boolean {
  const { git, publishState, scopedPrInfo: branchPullRequest } = view;
  if (!git?.branch || !publishState || git.branch === git.base_branch) return false;
  if (branchPullRequest?.state === 'OPEN') return false;
  const isMerged =
    branchPullRequest?.state === 'MERGED' &&
    branchPullRequest.headSha === publishState.localHeadSha;
  return publishState.hasChanges || (commitCount > 0 && !isMerged);
}
