import {
  createEventChannel,
  createEventChannelWithoutArguments,
  createRequestChannel,
} from '../../../shared/channels/channel';
import type { IpcFailure } from '../../../shared/ipc-failure';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ModelSelection } from '../../../shared/model-selection';
import type { CustodyRoute, SourceStorageProvider } from './custody';
import type {
  UncommittedFilesToConfirm,
  UserFilesDecision,
  UserFilesToConfirm,
} from './git-actions';

/** The ways to sign in to GitHub: the user's own `gh`, the GitHub App, or a saved personal access token. */
export type GitHubMethod = 'cli' | 'app' | 'pat';

export interface GitHubDeviceApproval {
  userCode: string;
  verificationUrl: string;
  /** The number of seconds until the user code expires. */
  expiresIn: number;
}

/** The state of one way to sign in to GitHub. */
export interface GitHubAccountConnection {
  /** Whether GitHub has confirmed the account. */
  connected: boolean;
  login?: string;
  accountId?: number;
  /**
   * The address of the account's picture on GitHub. Before this object is sent to the window, the address is replaced
   * with a data URL that contains the picture.
   */
  avatarUrl?: string;
  /** A sentence for the user that explains why this connection can't be used. */
  error?: string;
}

export interface GitHubCliConnection extends GitHubAccountConnection {
  installed: boolean;
  /** Set if `gh` is signed in, but the account couldn't be determined. */
  verificationFailed?: true;
  /** A sentence for the user. Set if this GitHub account isn't the one to which the GitHub App is connected. */
  blockedReason?: string;
}

export interface GitHubAppConnection extends GitHubAccountConnection {
  /** Whether the cloud service has a GitHub App. */
  configured: boolean;
  /** GitHub's page on which the user chooses the repositories that the App may use. */
  installUrl?: string;
  repositoryAccess?: string;
  /** Whether a connection from an earlier version couldn't be migrated. */
  migrationRequired?: boolean;
  /** What the user can do about a broken connection. */
  recovery?: 'reconnect' | 'retry';
}

export interface GitHubTokenConnection extends GitHubAccountConnection {
  blockedReason?: string;
}

/** Whether Vostrel can create a GitHub repository for a new project, and if not, what is missing. */
export type GitHubProjectCreation =
  | { state: 'ready' | 'cli_required' }
  | { state: 'credential_required' | 'git_identity_required'; message: string };

/** Where the account's code can be stored. Unlike the full status, this needs no request to GitHub. */
export interface GitHubSourceStatus {
  /** Whether Vostrel Git can store the code of new projects. */
  managedSourceAvailable: boolean;
  /** The git host that the account uses for new projects by default. */
  sourceProvider: SourceStorageProvider;
}

export interface GitHubIntegrationStatus extends GitHubSourceStatus {
  cli: GitHubCliConnection;
  app: GitHubAppConnection;
  pat: GitHubTokenConnection;
  /** The connection in use. */
  selected: GitHubMethod | null;
  projectCreation: GitHubProjectCreation;
  /** Set while publishing isn't possible, because the GitHub App isn't connected. */
  publishing?: { state: 'github_app_required'; message: string };
}

type StatusAnswer = IpcResult<{ status: GitHubIntegrationStatus }>;

/**
 * The result of connecting to GitHub. If connecting failed, `status` is the current state of the connection, unless it
 * could not be read.
 */
type GitHubConnectAnswer =
  | { success: true; status: GitHubIntegrationStatus }
  | { success: false; error: string; status?: GitHubIntegrationStatus };

interface GitHubRepositoryRequest {
  projectPath: string;
  repositoryName: string;
  /** The GitHub login that the user has confirmed. The request fails if another account is signed in by now. */
  expectedAccount: string;
  projectId?: string;
  /** Whether to push the current branch to the new repository. */
  allowPush: boolean;
}

export interface GitHubProvisionResult {
  /** Whether a new repository was created. */
  provisioned: boolean;
  route: CustodyRoute;
  /** Set if the folder already had a repository on GitHub. */
  alreadyPresent?: true;
  repositoryFullName?: string;
  pushed?: boolean;
  /** A sentence for the user. The repository may have been created despite the error. */
  error?: string;
}

export interface GitHubSyncRequest {
  projectId: string;
  projectPath: string;
  /** The name for a new repository; by default the folder's name. */
  repositoryName?: string;
  /** Whether to merge newer commits from GitHub into the local branch before the push. */
  mergeNewer?: boolean;
  ownFiles?: UserFilesDecision;
  /** Whether to also commit files that the user has left out by committing only the staged changes. */
  includesUncommittedFiles?: boolean;
  /** Whether to also push the user's own commits that the chat's branch is based on. */
  sendsOwnCommits?: boolean;
  /** The chat's title and model, used to write the commit message. */
  conversationTitle?: string | null;
  modelSelection?: ModelSelection | null;
}

/** Details for asking the user whether to commit their own files. */
export interface FolderQuestion {
  /** Whether the files are in the project folder itself, not in a chat's worktree. */
  isProjectFolder?: boolean;
  /**
   * The subjects of the user's commits in the project folder that GitHub doesn't have yet. They are pushed together
   * with the files.
   */
  ownCommits?: { branch: string; subjects: string[] };
}

/** The result of committing and pushing a project's changes to GitHub. */
export type GitHubSyncAnswer =
  | {
      success: true;
      repositoryFullName?: string;
      branch?: string;
      commit?: string;
      createdCommit?: boolean;
      /** Submodules that weren't committed, because their uncommitted changes must be committed inside them first. */
      leftBehind?: string[];
      notice?: string;
      /** The time of the push, in milliseconds since 1970. */
      at?: number;
    }
  | (IpcFailure &
      UserFilesToConfirm &
      UncommittedFilesToConfirm &
      FolderQuestion & {
        /** An alternative repository name to suggest, because the wanted one is taken on GitHub. */
        otherName?: string;
        /** A branch such as "origin/main" that was fetched, but couldn't be merged. */
        unmerged?: string;
      });

const statusOnNothing = (name: string) => createRequestChannel<[], StatusAnswer>(name, 0);
const onNothing = (name: string) => createRequestChannel<[], IpcResult>(name, 0);

/** Channels for the connection to GitHub and for its repositories. */
export const githubChannels = {
  /**
   * Tries to create a GitHub repository for a project. The request succeeds even if no repository was created, so check
   * `provisioned` and `error`.
   */
  ensureGitHubRepository: createRequestChannel<
    [request: GitHubRepositoryRequest],
    IpcResult<GitHubProvisionResult>
  >('project:ensure-github-repo', 1),
  syncGitHubRepository: createRequestChannel<[project: GitHubSyncRequest], GitHubSyncAnswer>(
    'project:sync-github-repo',
    1,
  ),
  githubSourceStatus: createRequestChannel<[], IpcResult<{ status: GitHubSourceStatus }>>(
    'github-integration:source-status',
    0,
  ),
  githubStatus: statusOnNothing('github-integration:status'),
  /** Connects the GitHub App. Returns after the user has authorized the app on GitHub's website or has declined. */
  githubConnect: createRequestChannel<[], GitHubConnectAnswer>('github-integration:connect', 0),
  githubConnectPat: createRequestChannel<[token: string], StatusAnswer>(
    'github-integration:connect-pat',
    1,
  ),
  /** Opens GitHub's page for creating a personal access token. */
  githubCreatePat: onNothing('github-integration:create-pat'),
  githubSelect: createRequestChannel<[method: GitHubMethod], StatusAnswer>(
    'github-integration:select',
    1,
  ),
  githubSelectSourceProvider: createRequestChannel<[provider: SourceStorageProvider], IpcResult>(
    'github-integration:select-source-provider',
    1,
  ),
  /** Sent when the default git host for new projects has changed. */
  githubSourceProviderChanged: createEventChannel<unknown>(
    'github-integration:source-provider-changed',
  ),
  /** Sent when disconnecting from GitHub has reached the point of no return. */
  githubDisconnectCommitted: createEventChannelWithoutArguments(
    'github-integration:disconnect-committed',
  ),
  /** Sends the code that the user has to enter on GitHub. */
  githubDeviceApproval: createEventChannel<unknown>('github-integration:device-approval'),
  githubDisconnect: createRequestChannel<[method?: 'app' | 'pat'], StatusAnswer>(
    'github-integration:disconnect',
    1,
  ),
  /** Cancels `githubConnect` while it waits for the user. */
  githubCancel: onNothing('github-integration:cancel'),
  /** Opens GitHub's page on which the user chooses the App's repositories. */
  githubManageRepositories: onNothing('github-integration:manage-repositories'),
};
