import { event, request, signal } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';

export interface GitHubDeviceApproval {
  userCode: string;
  verificationUrl: string;
  /** Seconds. */
  expiresIn: number;
}

/** Where the account's code can be kept. */
export interface GitHubIntegrationStatus {
  /** Vostrel Git keeps the code of new projects. */
  managedSourceAvailable: boolean;
}

/** How a project's work came to GitHub. */
export type GitHubSyncAnswer = IpcResult<{
  repositoryFullName?: string;
  branch?: string;
  commit?: string;
  createdCommit?: boolean;
  /** Milliseconds since 1970. */
  at?: number;
}>;

const onRequest = (name: string) => request<[request: ServiceRecord], ServiceRecord>(name, 1);
const onNothing = (name: string) => request<[], ServiceRecord>(name, 0);

/** The connection to GitHub, and its repositories. */
export const githubChannels = {
  ensureGitHubRepository: onRequest('project:ensure-github-repo'),
  syncGitHubRepository: request<
    [project: { projectId: string; projectPath: string }],
    GitHubSyncAnswer
  >('project:sync-github-repo', 1),
  githubSourceStatus: onNothing('github-integration:source-status'),
  githubStatus: request<[], IpcResult<{ status: GitHubIntegrationStatus }>>(
    'github-integration:status',
    0,
  ),
  githubConnect: onNothing('github-integration:connect'),
  githubConnectPat: request<[token: string], ServiceRecord>('github-integration:connect-pat', 1),
  githubCreatePat: onNothing('github-integration:create-pat'),
  githubSelect: request<[method: string], ServiceRecord>('github-integration:select', 1),
  githubSelectSourceProvider: request<[provider: string], ServiceRecord>(
    'github-integration:select-source-provider',
    1,
  ),
  githubSourceProviderChanged: event<unknown>('github-integration:source-provider-changed'),
  githubDisconnectCommitted: signal('github-integration:disconnect-committed'),
  githubDeviceApproval: event<unknown>('github-integration:device-approval'),
  githubDisconnect: request<[method: string], ServiceRecord>('github-integration:disconnect', 1),
  githubCancel: onNothing('github-integration:cancel'),
  githubManageRepositories: onNothing('github-integration:manage-repositories'),
};
