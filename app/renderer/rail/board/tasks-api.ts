/*
 * Sends the board's requests to the cloud service and turns each answer into the board's own
 * types. Every method builds its path from the project's ID, and passes the answer through a
 * parser before returning it. Changes to an existing task carry the version that the caller has
 * seen.
 */
import type { TaskPullRequestObservationRecord } from '../../../shared/background-task';
import { apiPath } from '../../services/cloud/request';
import { apiJson, jsonRequest } from '../../services/session/api-fetch';
import {
  parseArchivedTask,
  parseTask,
  parseTaskList,
  parseTaskUpdatesFromPullRequests,
} from './parse-tasks';
import type { Task, TaskPatch, TaskStatus } from './task';
import type { NewTask } from './task-drafts';

const getTasksPath = (projectId: string) => apiPath`/projects/${projectId}/tasks`;
const getTaskPath = ({ projectId, id }: Task) => apiPath`/projects/${projectId}/tasks/${id}`;

/**
 * Each field is listed by name, so a field added to the record isn't sent until it is added here
 * too.
 */
const toWireFormat = (observation: TaskPullRequestObservationRecord) => ({
  task_id: observation.taskId,
  task_version: observation.taskVersion,
  repository_full_name: observation.repositoryFullName,
  number: observation.number,
  available: observation.available,
  state: observation.state,
  merged: observation.merged,
  merged_at: observation.mergedAt,
  merge_commit_sha: observation.mergeCommitSha,
  head_sha: observation.headSha,
  url: observation.url,
  title: observation.title,
  observed_at: observation.observedAt,
  error_code: observation.errorCode,
  message: observation.message,
});

export const tasksApi = {
  // This is a single request with a limit of 200, and no further page is requested.
  list: async (projectId: string, signal: AbortSignal) =>
    parseTaskList(await apiJson(`${getTasksPath(projectId)}?limit=200`, { signal })),

  /** Creates a task. Sending the same ID again doesn't create another one. */
  create: async (projectId: string, task: NewTask) =>
    parseTask(await apiJson(getTasksPath(projectId), jsonRequest('POST', task))),

  update: async (task: Task, patch: TaskPatch) =>
    parseTask(
      await apiJson(
        getTaskPath(task),
        jsonRequest('PATCH', { expected_version: task.version, patch }),
      ),
    ),

  // The answer is the whole task with its new version, which the next change has to send. Using
  // the old task object again would be refused.
  move: async (task: Task, target: TaskStatus) =>
    parseTask(
      await apiJson(
        `${getTaskPath(task)}/move`,
        jsonRequest('POST', { expected_version: task.version, target_status: target }),
      ),
    ),

  // The answer has a different shape from that of the other changes, so it needs its own parser.
  archive: async (task: Task) =>
    parseArchivedTask(
      await apiJson(
        `${getTaskPath(task)}/archive`,
        jsonRequest('POST', { expected_version: task.version }),
      ),
    ),

  // Unlike the user's own changes, this takes a signal, so that the caller can cancel it.
  reconcilePrState: async (
    projectId: string,
    observations: readonly TaskPullRequestObservationRecord[],
    signal: AbortSignal,
  ) =>
    parseTaskUpdatesFromPullRequests(
      await apiJson(`${getTasksPath(projectId)}/reconcile-pr-state`, {
        ...jsonRequest('POST', { observations: observations.map(toWireFormat) }),
        signal,
      }),
    ),
};
