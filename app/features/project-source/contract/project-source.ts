/*
 * Declares typed IPC channels as one table, so that both sides of a call share its name, argument
 * tuple and answer type. Requests carry arguments one way and an answer back, while events and the
 * one signal carry notifications without an answer. File watching and the git action view work as
 * streams: a subscribe request answers with a subscription id, the events carry that id, and the
 * unsubscribe request takes it to end the stream. The number given to a request equals the length
 * of its argument tuple, optional arguments included, so the two must be changed together.
 */
import { event, request, signal } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';

/**
 * Used by the requests that declare no answer shape of their own, so a change here alters the type
 * of most of the table at once.
 */
type Answer = ServiceRecord;

/**
 * Any string type-checks as a mode, so the compiler doesn't notice a misspelled one. Besides the
 * diff requests, `revertFile` takes a mode too.
 */
export type DiffMode = string;

/** This computer as the cloud service knows it; both runtime fields are null while none is ready. */
export interface DeviceIdentity {
  device_id: string;
  suggested_name: string;
  platform: string;
  /**
   * Identifies the running backend session, unlike `device_id`, which is the machine's own id. It
   * is meaningful only together with `runtime_generation`, since both are read from the same
   * session.
   */
  origin_runtime_id: string | null;
  runtime_generation: number | null;
}

/**
 * One event channel serves all watch subscriptions, so a receiver has to compare `subscriptionId`
 * with the id it got when subscribing.
 */
export interface ProjectWatchEvent {
  subscriptionId: string;
  kind: string;
  /** Relative to the project; null when the changed entry has no name. */
  path: string | null;
}

export interface GitActionViewEvent {
  subscriptionId: string;
  /**
   * Further fields are allowed under any name but typed as unknown, so a reader has to narrow each
   * one before using it.
   */
  [field: string]: unknown;
}

/**
 * What a user needs for GitHub's device sign-in: the code is typed in at the verification address
 * before it expires. The `githubDeviceApproval` event is declared with an unknown payload, so the
 * compiler doesn't tie it to this shape.
 */
export interface GitHubDeviceApproval {
  userCode: string;
  verificationUrl: string;
  /** Seconds. */
  expiresIn: number;
}

/**
 * Subscribing can fail, so the id is available only after the result has been checked for success.
 * Without the id, events can't be matched and the subscription can't be ended.
 */
type Subscribed = IpcResult<{ subscriptionId: string }>;

/**
 * Builds a channel whose single argument is an object. The count stays 1 however many fields the
 * object has.
 */
const onRequest = (name: string) => request<[request: ServiceRecord], Answer>(name, 1);
const onPath = (name: string) => request<[path: string], Answer>(name, 1);
/**
 * The empty tuple goes with the count 0, so passing an argument to such a channel is a type error.
 */
const onNothing = (name: string) => request<[], Answer>(name, 0);

/** Projects as git checkouts: linking, backups, diffs, branches, publishing and the GitHub connection. */
export const PROJECT_SOURCE_IPC = {
  linkCheckout: request<[projectId: string], Answer>('project:link-existing-checkout', 1),
  deviceIdentity: request<[register: boolean], DeviceIdentity | null>(
    'session:get-device-identity',
    1,
  ),
  prepareWorkspace: onRequest('project:prepare-execution-workspace'),
  checkoutRegistration: request<[path: string, intent?: string], Answer>(
    'project:get-checkout-registration',
    2,
  ),
  cloneSharedCheckout: onRequest('project:clone-shared-checkout'),
  custodyProbe: request<[path: string, options: ServiceRecord], Answer>('project:custody-probe', 2),
  ensureGitHubRepository: onRequest('project:ensure-github-repo'),
  syncGitHubRepository: onRequest('project:sync-github-repo'),
  custodyRequestBackup: onRequest('custody:request-backup'),
  custodyGetState: request<[projectId: string], Answer>('custody:get-state', 1),
  custodyStateChanged: event<ServiceRecord>('custody:state-changed'),
  registerPath: onPath('project:register-path'),
  disconnectProject: request<[projectId: string], Answer>('project:disconnect', 1),
  publishWorkspace: onRequest('deployment:publish-current-workspace'),
  prepareGitHubDeployment: onRequest('deployment:prepare-github-installation'),
  gitDiff: request<[path: string, mode: DiffMode], Answer>('project:get-git-diff', 2),
  gitDiffList: request<[path: string, mode: DiffMode], Answer>('project:get-git-diff-list', 2),
  gitDiffFile: request<
    [projectPath: string, filePath: string, mode: DiffMode, oldPath?: string],
    Answer
  >('project:get-git-diff-file', 4),
  gitDiffStatus: request<[projectPath: string, filePath: string, mode: DiffMode], Answer>(
    'project:get-git-diff-status',
    3,
  ),
  stageFile: request<[projectPath: string, filePath: string], Answer>('project:stage-file', 2),
  projectWatchSubscribe: request<[projectPath: string], Subscribed>('project-watch:subscribe', 1),
  projectWatchEvent: event<ProjectWatchEvent>('project-watch:event'),
  projectWatchUnsubscribe: request<[subscriptionId: string], unknown>(
    'project-watch:unsubscribe',
    1,
  ),
  revertFile: request<[projectPath: string, filePath: string, mode: DiffMode], Answer>(
    'project:revert-file',
    3,
  ),
  gitInit: onPath('project:git-init'),
  gitContext: onPath('project:git-context'),
  gitBranches: request<[projectPath: string, query?: string], Answer>('project:git-branches', 2),
  gitSwitchBranch: request<[projectPath: string, request: ServiceRecord], Answer>(
    'project:git-switch-branch',
    2,
  ),
  moveConversationToWorktree: onRequest('project:git-move-conversation-to-worktree'),
  moveConversationToLocal: onRequest('project:git-move-conversation-to-local'),
  gitBranchSummary: request<[projectPath: string, baseBranch?: string], Answer>(
    'project:git-branch-summary',
    2,
  ),
  gitActionViewSnapshot: onRequest('project:git-action-view-snapshot'),
  gitActionViewRefresh: onRequest('project:git-action-view-refresh'),
  gitActionViewSubscribe: request<[request: ServiceRecord], Subscribed>(
    'project:git-action-view-subscribe',
    1,
  ),
  gitActionViewEvent: event<GitActionViewEvent>('project:git-action-view-event'),
  gitActionViewUnsubscribe: request<[subscriptionId: string], unknown>(
    'project:git-action-view-unsubscribe',
    1,
  ),
  gitActionRun: onRequest('project:git-action-run'),
  observeTaskPullRequests: request<[requests: readonly ServiceRecord[]], Answer>(
    'backend:observe-task-pull-requests',
    1,
  ),
  githubSourceStatus: onNothing('github-integration:source-status'),
  githubStatus: onNothing('github-integration:status'),
  githubConnect: onNothing('github-integration:connect'),
  githubConnectPat: request<[token: string], Answer>('github-integration:connect-pat', 1),
  githubCreatePat: onNothing('github-integration:create-pat'),
  githubSelect: request<[method: string], Answer>('github-integration:select', 1),
  githubSelectSourceProvider: request<[provider: string], Answer>(
    'github-integration:select-source-provider',
    1,
  ),
  githubSourceProviderChanged: event<unknown>('github-integration:source-provider-changed'),
  githubDisconnectCommitted: signal('github-integration:disconnect-committed'),
  githubDeviceApproval: event<unknown>('github-integration:device-approval'),
  githubDisconnect: request<[method: string], Answer>('github-integration:disconnect', 1),
  githubCancel: onNothing('github-integration:cancel'),
  githubManageRepositories: onNothing('github-integration:manage-repositories'),
};
