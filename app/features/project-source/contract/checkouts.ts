import { request } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ConversationGitMetadata } from './git-context';

/** This computer as the cloud service knows it; both runtime fields are null while none is ready. */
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
  /** Wanted: a worktree, or the lost one of this branch again. */
  worktree?: { branch?: string; baseBranch: string; repair?: boolean };
  /** The checkout that was chosen before; it must still be as it was then. */
  expectedGit?: ConversationGitMetadata;
}

/** One folder of one computer, as the cloud service knows it. */
export interface CheckoutRecord {
  device_id: string;
  /** Without links. */
  local_path: string;
  /** The same for every way to write the path. */
  realpath_key: string;
  git_remote_fingerprint: string;
  git_root_fingerprint: string;
  /** "worktree" only when the main checkout cannot be told; "unknown" without a GitHub origin. */
  checkout_kind: 'primary' | 'worktree' | 'unknown';
  origin_runtime_id: string | null;
}

export interface GitHubRepositoryIdentity {
  provider: 'github';
  provider_host: string;
  /** Stays when the repository gets another name. */
  provider_repository_id: string;
  /** As GitHub writes it. */
  repository_full_name: string;
  repository_owner_id: string | null;
  default_branch: string | null;
  visibility: 'public' | 'private' | 'internal' | 'unknown';
  canonical_clone_url_hash: string;
}

/** What the cloud service is told when a folder becomes a project's. */
export interface CheckoutRegistration {
  repository_full_name: string | null;
  repository: GitHubRepositoryIdentity | null;
  /** Vostrel itself made the folder's repository, and it has no origin yet. */
  managed_source_eligible: boolean;
  project_origin: 'new' | 'imported';
  checkout: CheckoutRecord;
}

/** The connection of a folder with a project, as the cloud service has stored it. */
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
  /** All went well but for this. */
  details?: string;
}

export interface CheckoutFailure {
  success: false;
  /** A sentence for the user; absent when the user has closed the folder dialog. */
  error?: string;
  code?: string;
  canceled?: boolean;
  retryable?: boolean;
  /** What the programs themselves said, without any credential. */
  details?: string;
}

export type CheckoutAnswer<Data extends object = object> =
  ({ success: true } & Data) | CheckoutFailure;

/** This computer's folders of the account's projects. */
export const checkoutChannels = {
  /** Asks the user for the folder, unless it is the one that he has just picked. */
  linkCheckout: request<
    [projectId: string, folder?: string],
    CheckoutAnswer<{ checkout: CheckoutBinding }>
  >('project:link-existing-checkout', 2),
  deviceIdentity: request<[register: boolean], DeviceIdentity | null>(
    'session:get-device-identity',
    1,
  ),
  /** "import" for a folder that must bring its own repository. */
  checkoutRegistration: request<
    [path: string, intent?: 'import'],
    CheckoutAnswer<CheckoutRegistration>
  >('project:get-checkout-registration', 2),
  /** Asks the user where to. */
  cloneSharedCheckout: request<
    [request: SharedProjectRequest],
    CheckoutAnswer<SharedProjectCheckout>
  >('project:clone-shared-checkout', 1),
  registerPath: request<[path: string], CheckoutAnswer>('project:register-path', 1),
  disconnectProject: request<[projectId: string], IpcResult>('project:disconnect', 1),
  prepareWorkspace: request<
    [request: PrepareExecutionWorkspaceRequest],
    IpcResult<{ git: ConversationGitMetadata | null }>
  >('project:prepare-execution-workspace', 1),
};
