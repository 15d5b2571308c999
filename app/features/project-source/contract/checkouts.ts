import { request } from '../../../shared/channels/channel';
import type { IpcResult, ServiceRecord } from '../../../shared/ipc-result';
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

const onRequest = (name: string) => request<[request: ServiceRecord], ServiceRecord>(name, 1);
const onPath = (name: string) => request<[path: string], ServiceRecord>(name, 1);

/** This computer's folders of the account's projects. */
export const checkoutChannels = {
  linkCheckout: request<[projectId: string], ServiceRecord>('project:link-existing-checkout', 1),
  deviceIdentity: request<[register: boolean], DeviceIdentity | null>(
    'session:get-device-identity',
    1,
  ),
  checkoutRegistration: request<[path: string, intent?: string], ServiceRecord>(
    'project:get-checkout-registration',
    2,
  ),
  cloneSharedCheckout: onRequest('project:clone-shared-checkout'),
  registerPath: onPath('project:register-path'),
  disconnectProject: request<[projectId: string], IpcResult>('project:disconnect', 1),
  prepareWorkspace: request<
    [request: PrepareExecutionWorkspaceRequest],
    IpcResult<{ git: ConversationGitMetadata | null }>
  >('project:prepare-execution-workspace', 1),
};
