import type {
  TaskPullRequestObservationQuery,
  TaskPullRequestObservationRecord,
} from '../../../shared/background-task';
import { event, request } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';

export interface GitActionViewEvent {
  subscriptionId: string;
  [field: string]: unknown;
}

const onRequest = (name: string) => request<[request: ServiceRecord], ServiceRecord>(name, 1);

/** What can be done with a checkout next, and the doing. */
export const gitActionChannels = {
  gitActionViewSnapshot: onRequest('project:git-action-view-snapshot'),
  gitActionViewRefresh: onRequest('project:git-action-view-refresh'),
  gitActionViewSubscribe: request<[request: ServiceRecord], IpcResult<{ subscriptionId: string }>>(
    'project:git-action-view-subscribe',
    1,
  ),
  gitActionViewEvent: event<GitActionViewEvent>('project:git-action-view-event'),
  gitActionViewUnsubscribe: request<[subscriptionId: string], unknown>(
    'project:git-action-view-unsubscribe',
    1,
  ),
  gitActionRun: onRequest('project:git-action-run'),
  observeTaskPullRequests: request<
    [requests: readonly TaskPullRequestObservationQuery[]],
    IpcResult & { observations: TaskPullRequestObservationRecord[] }
  >('backend:observe-task-pull-requests', 1),
};
