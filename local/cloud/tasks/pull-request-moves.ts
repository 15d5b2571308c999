import type { TaskStatus } from './task-store';

export type PullRequestState = 'open' | 'closed' | 'merged';

const MOVES: Record<PullRequestState, TaskStatus | null> = {
  open: 'review',
  merged: 'done',
  closed: null,
};

/**
 * Where a pull request takes its task, or null. Each state does so once, and none after a merge: what
 * people move afterwards stays, also when somebody saw the pull request earlier and tells it later.
 */
export function getTaskStatusForPullRequest(
  state: PullRequestState,
  movedFor: PullRequestState | null,
): TaskStatus | null {
  return state === movedFor || movedFor === 'merged' ? null : MOVES[state];
}
