/*
 * Answers requests about background tasks and pull request observations through a sidecar client,
 * which is requested anew each time with a reason that names the operation. Handlers check their
 * arguments first and turn what is thrown later into a failure result. Those that return a list
 * add an empty one on failure, so the window can read the list either way. Observations take an
 * extra path: empty texts become null, then each observation passes through a lookup that the
 * caller can supply.
 */
import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import type { TaskPullRequestObservationRecord } from '../../../shared/background-task';
import { backendChannels } from '../../../shared/channels/backend';
import { toIpcFailure } from '../../../shared/ipc-failure';
import type { ChannelRegistry } from '../../../shell';
import type { Backend } from '../backend';
import { getReadySidecarClient } from '../ready-sidecar-client';
import { attempt, createFailureResult } from './channel-results';

const NO_TASK_RUNTIME = 'No local task runtime connected';
const NO_PULL_REQUEST_RUNTIME = 'No local Pull Request observation runtime connected';

/**
 * Limits the follow-up lookups that run at once: with 10 observations, at most 4 are in progress.
 */
const MAX_CONCURRENT_REQUESTS = 4;

export interface TaskChannelOptions {
  /** Looks up a pull request with the user's GitHub account, after an anonymous request didn't find it. */
  retryFailedPullRequestLookup?: (
    publicLookupResult: TaskPullRequestObservationRecord,
  ) => Promise<TaskPullRequestObservationRecord>;
}

/**
 * Only the empty string changes: '' gives null, while 'open' stays 'open'.
 */
const textOrNull = (text: string): string | null => text || null;

/**
 * Handles the window's requests about background tasks and their output, and about the pull requests that tasks on the
 * project's board refer to.
 */
export function handleTaskChannels(
  handle: ChannelRegistry['handle'],
  getBackend: () => Backend | null,
  {
    retryFailedPullRequestLookup = async (publicLookupResult) => publicLookupResult,
  }: TaskChannelOptions,
): void {
  // Calls getBackend on each request rather than once, because the handlers are registered when
  // there may be no backend yet and must use the one that exists later.
  const getRuntimeClient = (reason: string) => getReadySidecarClient(getBackend(), reason);

  // Builds the handler for both channels, which differ only in the reason and the client method.
  // The flag is fixed at registration, and the ids arrive with each request.
  const handleTaskOutput =
    (isSubscribing: boolean) => async (_sender: unknown, taskId: string, id: string) => {
      if (!taskId || !id) return createFailureResult('taskId and conversationId are required');
      return attempt(async () => {
        const client = await getRuntimeClient(
          isSubscribing ? 'subscribe-task-output' : 'unsubscribe-task-output',
        );
        const hasSucceeded = isSubscribing
          ? await client.subscribeTaskOutput(taskId, id)
          : await client.unsubscribeTaskOutput(taskId, id);
        // The client reports this case by returning a falsy value. Since attempt ignores what the
        // operation returns, the error is needed to keep it from answering with success.
        if (!hasSucceeded) throw new Error('Task is unavailable');
      }, NO_TASK_RUNTIME);
    };
  handle(backendChannels.subscribeTaskOutput, handleTaskOutput(true));
  handle(backendChannels.unsubscribeTaskOutput, handleTaskOutput(false));
  handle(backendChannels.listBackgroundTasks, async (_sender, projectPath, conversationId) => {
    if (!projectPath || !conversationId) {
      return { ...createFailureResult('projectPath and conversationId are required'), tasks: [] };
    }
    try {
      const client = await getRuntimeClient('list-background-tasks');
      const tasks = await client.listBackgroundTasks(projectPath, conversationId);
      return { success: true, tasks };
    } catch (error) {
      return { ...toIpcFailure(error, NO_TASK_RUNTIME), tasks: [] };
    }
  });
  handle(backendChannels.stopBackgroundTask, async (_sender, projectPath, taskId, id) => {
    if (!projectPath || !taskId || !id) {
      return createFailureResult('projectPath, taskId, and conversationId are required');
    }
    return attempt(async () => {
      const client = await getRuntimeClient('stop-background-task');
      // As with the output subscriptions, a falsy answer has to become an error, or attempt would
      // report that the task was stopped.
      if (!(await client.stopBackgroundTask(projectPath, taskId, id))) {
        throw new Error('Failed to stop background task');
      }
    }, NO_TASK_RUNTIME);
  });
  handle(PROJECT_SOURCE_IPC.observeTaskPullRequests, async (_sender, requests) => {
    if (!Array.isArray(requests)) {
      return { ...createFailureResult('Observation requests are required'), observations: [] };
    }
    try {
      const client = await getRuntimeClient('observe-task-pull-requests');
      // Passes on just these four fields, so other properties of the window's requests don't reach
      // the client.
      const observed = await client.observeTaskPullRequests(
        requests.map(({ taskId, taskVersion, repositoryFullName, number }) => ({
          taskId,
          taskVersion,
          repositoryFullName,
          number,
        })),
      );
      // Runs before the follow-up lookup, so the lookup sees null for a missing text and doesn't
      // have to test for empty strings too. Fields not listed here keep their values.
      const normalizedObservations = observed.map((publicLookupResult) => ({
        ...publicLookupResult,
        state: textOrNull(publicLookupResult.state),
        mergedAt: textOrNull(publicLookupResult.mergedAt),
        mergeCommitSha: textOrNull(publicLookupResult.mergeCommitSha),
        headSha: textOrNull(publicLookupResult.headSha),
        url: textOrNull(publicLookupResult.url),
        title: textOrNull(publicLookupResult.title),
        observedAt: textOrNull(publicLookupResult.observedAt),
        errorCode: textOrNull(publicLookupResult.errorCode),
        message: textOrNull(publicLookupResult.message),
      }));
      // The lookup gets successful observations as well as failed ones, so it must decide for
      // itself which to retry. Without the option, the default returns each one unchanged.
      const observations = await mapWithConcurrency(
        MAX_CONCURRENT_REQUESTS,
        normalizedObservations,
        retryFailedPullRequestLookup,
      );
      return { success: true as const, observations };
    } catch (error) {
      // This covers getting the client, observing and the lookups alike. An error that surfaces in
      // the last step also discards the observations already made.
      return { ...toIpcFailure(error, NO_PULL_REQUEST_RUNTIME), observations: [] };
    }
  });
}
