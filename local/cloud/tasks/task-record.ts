import type { LinkedPullRequest, Task } from './task-store';

/** Adds zeros before a position, so that positions are in the right order even if they are sorted as text. */
const positionText = (position: number) => String(position).padStart(12, '0');

const pullRequestRecord = ({
  provider,
  repository,
  number,
  url,
  title,
  state,
}: LinkedPullRequest) => ({
  provider,
  repository_full_name: repository,
  number,
  url,
  title,
  state: state === 'merged' ? 'closed' : state,
  merged: state === 'merged',
});

export const createTaskRecord = (task: Task, pullRequests: LinkedPullRequest[]) => ({
  id: task.id,
  project_id: task.project_id,
  sequence: task.sequence,
  display_id: `T-${task.sequence}`,
  title: task.title,
  description: task.description,
  acceptance_criteria: JSON.parse(task.acceptance_criteria),
  status: task.status,
  position: positionText(task.position),
  version: task.version,
  implementation_refs: pullRequests.map(pullRequestRecord),
  updated_at: task.updated_at,
});
