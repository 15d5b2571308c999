import type { TaskStatus } from './task-store';

export type PullRequestState = 'open' | 'closed' | 'merged';

const MOVES: Record<PullRequestState, TaskStatus | null> = {
  open: 'review',
  merged: 'done',
  closed: null,
};

/**
 * Returns the column to which a task moves because of its pull request's state, or null if the task stays where it is.
 * Each state moves a task only once, so that a user can move it back by hand. After a merge, the task is never moved
 * automatically again.
 */
export function getTaskStatusForPullRequest(
  pullRequestState: PullRequestState,
  pullRequestStateAtLastTaskMove: PullRequestState | null,
): TaskStatus | null {
  const hasAlreadyMoved =
    pullRequestState === pullRequestStateAtLastTaskMove ||
    pullRequestStateAtLastTaskMove === 'merged';
  return hasAlreadyMoved ? null : MOVES[pullRequestState];
}
