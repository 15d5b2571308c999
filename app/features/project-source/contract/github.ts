import { event, request, signal } from '../../../shared/channels/channel';
import type { IpcFailure } from '../../../shared/ipc-failure';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ModelSelection } from '../../../shared/model-selection';
import type { CustodyRoute, SourceStorageProvider } from './custody';
import type { OwnFilesAnswer, OwnFilesQuestion } from './git-actions';

/** The ways to GitHub: `gh` as the user signed it in here, the GitHub App, or a saved token. */
export type GitHubMethod = 'cli' | 'app' | 'pat';

export interface GitHubDeviceApproval {
  userCode: string;
  verificationUrl: string;
  /** Seconds. */
  expiresIn: number;
}

/** One way to GitHub. */
export interface GitHubAccountConnection {
  /** GitHub has confirmed its account. */
  connected: boolean;
  login?: string;
  accountId?: number;
  /** To the window it is the small picture itself, as a data URL. */
  avatarUrl?: string;
  /** A sentence for the user on why this way cannot be used. */
  error?: string;
}

export interface GitHubCliConnection extends GitHubAccountConnection {
  installed: boolean;
  /** There is a sign-in, but whose could not be found out. */
  verificationFailed?: true;
  /** It is another account than the App's. */
  blockedReason?: string;
}

export interface GitHubAppConnection extends GitHubAccountConnection {
  /** The cloud service knows a GitHub App. */
  configured: boolean;
  /** Where the user chooses which repositories the App may use. */
  installUrl?: string;
  repositoryAccess?: string;
  /** A connection from an earlier version could not be taken over. */
  migrationRequired?: boolean;
  /** What the user has to do when the connection is broken. */
  recovery?: 'reconnect' | 'retry';
}

export interface GitHubTokenConnection extends GitHubAccountConnection {
  blockedReason?: string;
}

/** Whether a new project can get a repository on GitHub, and what is missing. */
export type GitHubProjectCreation =
  | { state: 'ready' | 'cli_required' }
  | { state: 'credential_required' | 'git_identity_required'; message: string };

/** Where the account's code can be kept. It asks GitHub nothing. */
export interface GitHubSourceStatus {
  /** Vostrel Git keeps the code of new projects. */
  managedSourceAvailable: boolean;
  /** The account's choice for new projects. */
  sourceProvider: SourceStorageProvider;
}

export interface GitHubIntegrationStatus extends GitHubSourceStatus {
  cli: GitHubCliConnection;
  app: GitHubAppConnection;
  pat: GitHubTokenConnection;
  /** The way in use. */
  selected: GitHubMethod | null;
  projectCreation: GitHubProjectCreation;
  /** Only while the App is not connected. */
  publishing?: { state: 'github_app_required'; message: string };
}

type StatusAnswer = IpcResult<{ status: GitHubIntegrationStatus }>;

/** After a failure the status says how the connections stand now, if that could be found out. */
type GitHubConnectAnswer =
  | { success: true; status: GitHubIntegrationStatus }
  | { success: false; error: string; status?: GitHubIntegrationStatus };

interface GitHubRepositoryRequest {
  projectPath: string;
  repositoryName: string;
  /** The login that the user was shown. */
  expectedAccount: string;
  /** For a project that is kept on GitHub already; absent: the account's choice counts. */
  projectId?: string;
  /** The current branch goes into the new repository. */
  allowPush: boolean;
}

export interface GitHubProvisionResult {
  /** There is a repository now that was not there before. */
  provisioned: boolean;
  route: CustodyRoute;
  /** The folder had a repository on GitHub. */
  alreadyPresent?: true;
  repositoryFullName?: string;
  pushed?: boolean;
  /** A sentence for the user; the repository may have been made nonetheless. */
  error?: string;
}

export interface GitHubSyncRequest {
  projectId: string;
  projectPath: string;
  /** For a new repository; absent: the folder's name. */
  repositoryName?: string;
  /** Newer commits of the branch on GitHub are merged into it first. */
  mergeNewer?: boolean;
  ownFiles?: OwnFilesAnswer;
  /** Also what the user has committed where the chat began, and not pushed. */
  sendsOwnCommits?: boolean;
  /** With these a model says what is committed. */
  conversationTitle?: string | null;
  modelSelection?: ModelSelection | null;
}

/** Goes with the question about the user's own files. */
export interface FolderQuestion {
  /** They are those of the project's own folder, which stay where they are. */
  isProjectFolder?: boolean;
  /** What he has committed there and GitHub lacks, by what it is called. It goes along with them. */
  ownCommits?: { branch: string; subjects: string[] };
}

/** How a project's work came to GitHub. */
export type GitHubSyncAnswer =
  | {
      success: true;
      repositoryFullName?: string;
      branch?: string;
      commit?: string;
      createdCommit?: boolean;
      /** Submodules with changes that only they themselves can commit. */
      leftBehind?: string[];
      /** What else the user has to know. */
      notice?: string;
      /** Milliseconds since 1970. */
      at?: number;
    }
  | (IpcFailure &
      OwnFilesQuestion &
      FolderQuestion & {
        /** The wanted name is taken on GitHub; this one may not be. */
        otherName?: string;
        /** "origin/main": what could not be merged, and is fetched. */
        unmerged?: string;
      });

const statusOnNothing = (name: string) => request<[], StatusAnswer>(name, 0);
const onNothing = (name: string) => request<[], IpcResult>(name, 0);

/** The connection to GitHub, and its repositories. */
export const githubChannels = {
  /** Success says that all was tried; what became of it is in the answer. */
  ensureGitHubRepository: request<
    [request: GitHubRepositoryRequest],
    IpcResult<GitHubProvisionResult>
  >('project:ensure-github-repo', 1),
  syncGitHubRepository: request<[project: GitHubSyncRequest], GitHubSyncAnswer>(
    'project:sync-github-repo',
    1,
  ),
  githubSourceStatus: request<[], IpcResult<{ status: GitHubSourceStatus }>>(
    'github-integration:source-status',
    0,
  ),
  githubStatus: statusOnNothing('github-integration:status'),
  /** Answers once the user has decided on GitHub's page. */
  githubConnect: request<[], GitHubConnectAnswer>('github-integration:connect', 0),
  githubConnectPat: request<[token: string], StatusAnswer>('github-integration:connect-pat', 1),
  /** Opens GitHub's page for it. */
  githubCreatePat: onNothing('github-integration:create-pat'),
  githubSelect: request<[method: GitHubMethod], StatusAnswer>('github-integration:select', 1),
  githubSelectSourceProvider: request<[provider: SourceStorageProvider], IpcResult>(
    'github-integration:select-source-provider',
    1,
  ),
  /** A `SourceStorageProvider`; the bridge makes sure of it. */
  githubSourceProviderChanged: event<unknown>('github-integration:source-provider-changed'),
  /** From here on, a disconnection can no longer be cancelled. */
  githubDisconnectCommitted: signal('github-integration:disconnect-committed'),
  /** A `GitHubDeviceApproval`; the bridge makes sure of it. */
  githubDeviceApproval: event<unknown>('github-integration:device-approval'),
  githubDisconnect: request<[method?: 'app' | 'pat'], StatusAnswer>(
    'github-integration:disconnect',
    1,
  ),
  /** Ends a connect that waits for the user. */
  githubCancel: onNothing('github-integration:cancel'),
  /** Opens GitHub's page on which the user chooses the App's repositories. */
  githubManageRepositories: onNothing('github-integration:manage-repositories'),
};
