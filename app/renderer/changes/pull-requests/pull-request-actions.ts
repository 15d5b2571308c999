import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import type { LinkedPullRequest } from './linked-pull-requests';
import type { PullRequestDetails } from './use-pull-request';

export interface CheckoutFacts {
  view: GitActionView;
  /** The worktree in which the chat currently works. */
  activeWorktreeId: string | null;
  hasUncommittedChanges: boolean;
}

/**
 * Returns whether the pull request belongs to the checkout. If so, `missing` says whether the checkout has uncommitted
 * changes or commits that the pull request lacks.
 */
export function findChangesMissingFromPullRequest(
  { number, linkedUrl, url, worktreeId }: LinkedPullRequest,
  { view, activeWorktreeId, hasUncommittedChanges }: CheckoutFacts,
): { isOfCheckout: boolean; missing: 'changes' | 'commits' | null } {
  const { scopedPrInfo: checkoutPullRequest, publishState } = view;
  const isOfWorktree = worktreeId === null || worktreeId === activeWorktreeId;
  const isOfCheckout =
    isOfWorktree &&
    checkoutPullRequest?.number === number &&
    [linkedUrl, url].includes(checkoutPullRequest.url);
  if (!isOfCheckout || !publishState) return { isOfCheckout, missing: null };
  if (hasUncommittedChanges) return { isOfCheckout, missing: 'changes' };

  // Compares the commit hashes first, because `ahead` may refer to the base branch instead of the pull request's
  // branch.
  const { ahead, hasUpstream, localHeadSha } = publishState;
  const { headSha } = checkoutPullRequest;
  if (headSha && headSha === localHeadSha) return { isOfCheckout, missing: null };
  const isAhead = hasUpstream ? ahead > 0 : Boolean(headSha);
  return { isOfCheckout, missing: isAhead ? 'commits' : null };
}

/** Returns whether the pull request has conflicts with its base branch. */
export const needsPullRequestSync = ({
  state,
  mergeable,
  mergeableState,
}: Pick<PullRequestDetails, 'state' | 'mergeable' | 'mergeableState'>): boolean =>
  state === 'Open' && (mergeable === false || mergeableState === 'dirty');

/**
 * Returns whether a new pull request can be created. The chat's branch must have changes that aren't in a pull
 * request yet.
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
