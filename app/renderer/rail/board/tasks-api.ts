import type { TaskPullRequestObservationRecord } from '../../../shared/background-task';
import { apiPath } from '../../services/cloud/request';
import { apiJson, jsonRequest } from '../../services/session/api-fetch';
import { readArchivedTask, readReconciliation, readTask, readTaskList } from './read-tasks';
import type { Task, TaskPatch, TaskStatus } from './task';
import type { NewTask } from './task-drafts';

const tasksOf = (projectId: string) => apiPath`/projects/${projectId}/tasks`;
const pathOf = ({ projectId, id }: Task) => apiPath`/projects/${projectId}/tasks/${id}`;

const wireForm = (seen: TaskPullRequestObservationRecord) => ({
  task_id: seen.taskId,
  task_version: seen.taskVersion,
  repository_full_name: seen.repositoryFullName,
  number: seen.number,
  available: seen.available,
  state: seen.state,
  merged: seen.merged,
  merged_at: seen.mergedAt,
  merge_commit_sha: seen.mergeCommitSha,
  head_sha: seen.headSha,
  url: seen.url,
  title: seen.title,
  observed_at: seen.observedAt,
  error_code: seen.errorCode,
  message: seen.message,
});

/** A project's tasks as the cloud service keeps them. Each change names the version that it was made for. */
export const tasksApi = {
  list: async (projectId: string, signal: AbortSignal) =>
    readTaskList(await apiJson(`${tasksOf(projectId)}?limit=200`, { signal })),

  /** The same one again is the same task. */
  create: async (projectId: string, task: NewTask) =>
    readTask(await apiJson(tasksOf(projectId), jsonRequest('POST', task))),

  update: async (task: Task, patch: TaskPatch) =>
    readTask(
      await apiJson(pathOf(task), jsonRequest('PATCH', { expected_version: task.version, patch })),
    ),

  move: async (task: Task, target: TaskStatus) =>
    readTask(
      await apiJson(
        `${pathOf(task)}/move`,
        jsonRequest('POST', { expected_version: task.version, target_status: target }),
      ),
    ),

  archive: async (task: Task) =>
    readArchivedTask(
      await apiJson(
        `${pathOf(task)}/archive`,
        jsonRequest('POST', { expected_version: task.version }),
      ),
    ),

  reconcilePrState: async (
    projectId: string,
    observations: readonly TaskPullRequestObservationRecord[],
    signal: AbortSignal,
  ) =>
    readReconciliation(
      await apiJson(`${tasksOf(projectId)}/reconcile-pr-state`, {
        ...jsonRequest('POST', { observations: observations.map(wireForm) }),
        signal,
      }),
    ),
};
