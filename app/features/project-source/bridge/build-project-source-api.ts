/*
 * Builds the object through which callers use the project source functions over a single endpoint.
 * Most members are functions from `buildChannelApi` under another name. The ones written out here
 * fill in a default, leave out a missing argument, check the data of an event before passing it
 * on, or bind the endpoint to a subscription. The GitHub functions form a group of their own,
 * `githubIntegration`, which uses the same endpoint and channels.
 */
import { buildChannelApi, type ChannelApi } from '../../../bridge/channel-api';
import { type BridgeEndpoint, subscribeToEvent, type Unsubscribe } from '../../../bridge/endpoint';
import { watch } from '../../../bridge/watch-subscription';
import { getWindowSettings } from '../../../shared/window-settings';
import { PROJECT_SOURCE_IPC } from '../contract';
import type { SourceStorageProvider } from '../contract/custody';
import { parseGitHubDeviceApproval } from '../contract/device-approval';
import type { GitActionViewRequest } from '../contract/git-actions';
import type { GitHubDeviceApproval } from '../contract/github';
import type { ProjectWatchEvent } from '../contract/project-watch';
import { type GitActionViewUpdate, subscribeGitActionView } from './subscribe-git-action-view';

/**
 * Receives the channels that `buildProjectSourceApi` has already built, and needs the endpoint as
 * well because two of its events are subscribed to directly, so that their data can be checked
 * first.
 */
function buildGitHubIntegrationApi(
  endpoint: BridgeEndpoint,
  channels: ChannelApi<typeof PROJECT_SOURCE_IPC>,
) {
  return {
    sourceStatus: channels.githubSourceStatus,
    status: channels.githubStatus,
    connect: channels.githubConnect,
    connectPat: channels.githubConnectPat,
    createPat: channels.githubCreatePat,
    select: channels.githubSelect,
    selectSourceProvider: channels.githubSelectSourceProvider,
    onSourceProviderChanged: (listener: (provider: SourceStorageProvider) => void): Unsubscribe =>
      subscribeToEvent(endpoint, PROJECT_SOURCE_IPC.githubSourceProviderChanged, (provider) => {
        // The declared type of `provider` isn't enforced at run time, so other values are dropped
        // here without an error. A provider that is added to the type has to be added here too, or
        // listeners won't hear of it.
        if (provider === 'vostrel' || provider === 'github') listener(provider);
      }),
    onDisconnectCommitted: channels.githubDisconnectCommitted,
    onDeviceApproval: (listener: (approval: GitHubDeviceApproval) => void): Unsubscribe =>
      subscribeToEvent(endpoint, PROJECT_SOURCE_IPC.githubDeviceApproval, (value) => {
        // The host is read again for each event instead of once when subscribing, so an approval
        // is parsed with the setting that applies when it arrives.
        const approval = parseGitHubDeviceApproval(value, getWindowSettings().githubHost);
        // If parsing gives no approval, the listener isn't called and no error is reported.
        if (approval) listener(approval);
      }),
    disconnect: channels.githubDisconnect,
    cancel: channels.githubCancel,
    manageRepositories: channels.githubManageRepositories,
  };
}

/**
 * The return type is inferred, so renaming or removing a member here also changes the type that
 * callers see.
 */
export function buildProjectSourceApi(endpoint: BridgeEndpoint) {
  const channels = buildChannelApi(endpoint, PROJECT_SOURCE_IPC);
  // The names on the left are for callers, and those on the right are keys of
  // `PROJECT_SOURCE_IPC`. For example, `getGitDiff` uses the key `gitDiff`, so either name can
  // change without the other.
  return {
    linkProjectCheckout: channels.linkCheckout,
    // Calling this without an argument sends an explicit false, so registering has to be
    // requested.
    getDeviceIdentity: (register = false) => channels.deviceIdentity(register),
    prepareExecutionWorkspace: channels.prepareWorkspace,
    // Without an intent, the channel gets one argument. Passing `intent` regardless would add a
    // second one with the value undefined.
    getProjectCheckoutRegistration: (path: string, intent?: 'import') =>
      intent ? channels.checkoutRegistration(path, intent) : channels.checkoutRegistration(path),
    cloneSharedProjectCheckout: channels.cloneSharedCheckout,
    custodyProbe: channels.custodyProbe,
    ensureGitHubRepo: channels.ensureGitHubRepository,
    syncGitHubRepo: channels.syncGitHubRepository,
    custodyRequestBackup: channels.custodyRequestBackup,
    custodyGetState: channels.custodyGetState,
    onCustodyStateChanged: channels.custodyStateChanged,
    registerProjectPath: channels.registerPath,
    disconnectProject: channels.disconnectProject,
    followMerges: channels.followMerges,
    onProjectFolderNotice: channels.projectFolderNotice,
    publishCurrentWorkspace: channels.publishWorkspace,
    lookBeforePublish: channels.lookBeforePublish,
    prepareGithubDeployment: channels.prepareGitHubDeployment,
    getGitDiff: channels.gitDiff,
    getGitDiffList: channels.gitDiffList,
    getGitDiffFile: channels.gitDiffFile,
    getGitDiffStatus: channels.gitDiffStatus,
    stageFile: channels.stageFile,
    // Callers pass only a path and a callback, and the three channels of the subscription are
    // chosen here. The text contains the path, so for `/work/tea` it is `Failed to watch project:
    // /work/tea`.
    watchProject: (projectPath: string, onChange: (event: ProjectWatchEvent) => void) =>
      watch(
        endpoint,
        {
          subscribe: PROJECT_SOURCE_IPC.projectWatchSubscribe,
          unsubscribe: PROJECT_SOURCE_IPC.projectWatchUnsubscribe,
          changed: PROJECT_SOURCE_IPC.projectWatchEvent,
        },
        projectPath,
        `Failed to watch project: ${projectPath}`,
        onChange,
      ),
    revertFile: channels.revertFile,
    initGit: channels.gitInit,
    getGitContext: channels.gitContext,
    listGitBranches: channels.gitBranches,
    switchGitBranch: channels.gitSwitchBranch,
    moveConversationToWorktree: channels.moveConversationToWorktree,
    moveConversationToLocal: channels.moveConversationToLocal,
    getGitBranchSummary: channels.gitBranchSummary,
    getUnmergedWork: channels.gitUnmergedWork,
    getGitActionViewSnapshot: channels.gitActionViewSnapshot,
    refreshGitActionView: channels.gitActionViewRefresh,
    // Fills in the endpoint, so callers need only the request and the callback. The snapshot and
    // refresh functions above are plain channel calls.
    subscribeGitActionView: (
      request: GitActionViewRequest,
      onChange: (view: GitActionViewUpdate) => void,
    ) => subscribeGitActionView(endpoint, request, onChange),
    runGitAction: channels.gitActionRun,
    observeTaskPullRequests: channels.observeTaskPullRequests,
    githubIntegration: buildGitHubIntegrationApi(endpoint, channels),
  };
}
