import { createRequestChannel } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ConversationGitMetadata } from './git-context';

/**
 * Identifies this computer in the cloud service. `origin_runtime_id` and `runtime_generation` are null while no agent
 * runtime is ready.
 */
export interface DeviceIdentity {
  device_id: string;
  suggested_name: string;
  platform: string;
  origin_runtime_id: string | null;
  runtime_generation: number | null;
}

export interface PrepareExecutionWorkspaceRequest {
  /** The folder in which a conversation is about to work. */
  projectPath: string;
  /**
   * Set to create a new worktree for the conversation. With `repair`, the existing worktree of `branch` is restored
   * instead.
   */
  worktree?: { branch?: string; baseBranch: string; repair?: boolean };
  /** The git metadata that the caller expects for this folder. The request fails if it has changed. */
  expectedGit?: ConversationGitMetadata;
}

/** A project folder on one computer, as the cloud service stores it. */
export interface CheckoutRecord {
  device_id: string;
  /** The path with all symbolic links resolved. */
  local_path: string;
  /** A key for the folder that is the same for every spelling of its path. */
  realpath_key: string;
  git_remote_fingerprint: string;
  git_root_fingerprint: string;
  /**
   * “primary” for the repository's main checkout. “worktree” for a linked worktree whose main checkout couldn't be
   * found. “unknown” if the folder's origin isn't on GitHub.
   */
  checkout_kind: 'primary' | 'worktree' | 'unknown';
  origin_runtime_id: string | null;
}

export interface GitHubRepositoryIdentity {
  provider: 'github';
  provider_host: string;
  /** GitHub's ID of the repository, which stays the same when the repository is renamed. */
  provider_repository_id: string;
  /** The name in GitHub's own capitalization. */
  repository_full_name: string;
  repository_owner_id: string | null;
  default_branch: string | null;
  visibility: 'public' | 'private' | 'internal' | 'unknown';
  canonical_clone_url_hash: string;
}

/** The data that the cloud service needs to connect a folder with a project. */
export interface CheckoutRegistration {
  repository_full_name: string | null;
  repository: GitHubRepositoryIdentity | null;
  /** Whether the project can be stored on Vostrel's own git server. */
  managed_source_eligible: boolean;
  project_origin: 'new' | 'imported';
  checkout: CheckoutRecord;
}

/** The link between a folder and a project, as the cloud service has stored it. */
export interface CheckoutBinding {
  id: string;
  project_id: string;
  device_id: string;
  origin_runtime_id: string | null;
  local_path: string;
}

export interface SharedProjectRequest {
  projectId: string;
  repositoryFullName: string;
}

export interface SharedProjectCheckout {
  path: string;
  repository_full_name: string;
  repository: GitHubRepositoryIdentity;
  checkout: CheckoutRecord;
  details?: string;
}

export interface CheckoutFailure {
  success: false;
  /** A sentence for the user. Missing if the user has canceled the folder dialog. */
  error?: string;
  code?: string;
  canceled?: boolean;
  retryable?: boolean;
  /** The error output of git or `gh`, without credentials. */
  details?: string;
}

export type CheckoutAnswer<Data extends object = object> =
  ({ success: true } & Data) | CheckoutFailure;

/** Channels through which the window asks the main process to connect folders on this computer with projects. */
export const checkoutChannels = {
  /**
   * Links a folder to a project. `folder` is the folder that the user has just picked. Without it, the user is asked
   * for one.
   */
  linkCheckout: createRequestChannel<
    [projectId: string, folder?: string],
    CheckoutAnswer<{ checkout: CheckoutBinding }>
  >('project:link-existing-checkout', 2),
  deviceIdentity: createRequestChannel<[register: boolean], DeviceIdentity | null>(
    'session:get-device-identity',
    1,
  ),
  checkoutRegistration: createRequestChannel<
    [path: string, intent?: 'import'],
    CheckoutAnswer<CheckoutRegistration>
  >('project:get-checkout-registration', 2),
  /** Clones a shared project into a folder that the user chooses. */
  cloneSharedCheckout: createRequestChannel<
    [request: SharedProjectRequest],
    CheckoutAnswer<SharedProjectCheckout>
  >('project:clone-shared-checkout', 1),
  registerPath: createRequestChannel<[path: string], CheckoutAnswer>('project:register-path', 1),
  disconnectProject: createRequestChannel<[projectId: string], IpcResult>('project:disconnect', 1),
  prepareWorkspace: createRequestChannel<
    [request: PrepareExecutionWorkspaceRequest],
    IpcResult<{ git: ConversationGitMetadata | null }>
  >('project:prepare-execution-workspace', 1),
};
