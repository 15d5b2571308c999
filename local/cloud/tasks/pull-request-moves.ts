import type { TaskStatus } from './task-store';

export type PullRequestState = 'open' | 'closed' | 'merged';

const MOVES: Record<PullRequestState, TaskStatus | null> = {
  open: 'review',
  merged: 'done',
  closed: null,
};

/**
 * Returns the column to which a task moves because of its pull request's state, or null. Each state moves the task only
 * once, and after a merge, nothing moves it any more. So a task that a user has moved by hand stays there.
 */
export function getTaskStatusForPullRequest(
  state: PullRequestState,
  stateOfLastMove: PullRequestState | null,
): TaskStatus | null {
  const hasAlreadyMoved = state === stateOfLastMove || stateOfLastMove === 'merged';
  return hasAlreadyMoved ? null : MOVES[state];
}
