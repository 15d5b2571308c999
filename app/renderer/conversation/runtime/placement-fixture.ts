/*
 * Provides tests with a complete runtime access object and with typical conversations that can't
 * accept prompts. The placement flags are not set by hand: getAgentRuntimeStatus computes them
 * from the fixture's conversation, so a test changes the conversation and gets flags that fit it.
 * Without overrides, the result is an idle chat on a connected local runtime.
 */
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import { IDLE_HANDOFF_VIEW, type RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { loadDeviceIdentity } from '../../services/session/device-identity';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import type { ConversationRuntimeAccess } from './chat-runtime-access';
import type { LocalRuntimeReadiness } from './local-runtime-readiness';
import { getAgentRuntimeStatus } from './runtime-placement';

/**
 * The device ID is the same as in stubDeviceIdentity, so after that call this host is the computer
 * on which the tests run.
 */
const HERE = { location: 'local', status: 'connected', device_id: 'this-device' } as const;

/** Sets a fake identity for the device on which the tests run. Its ID is "this-device". */
export async function stubDeviceIdentity(): Promise<void> {
  // The answer has to be registered before the identity is loaded below.
  stubMainProcessBridge().answer(PROJECT_SOURCE_IPC.deviceIdentity, () => ({
    device_id: 'this-device',
    origin_runtime_id: 'this-run',
    suggested_name: 'Desk',
    platform: 'linux',
    runtime_generation: null,
  }));
  await loadDeviceIdentity(false);
}

export interface RuntimeAccessOverrides {
  conversation?: Partial<Conversation>;
  local?: Partial<LocalRuntimeReadiness>;
  handoff?: Partial<RuntimeHandoffView>;
  busy?: Partial<
    Pick<ConversationRuntimeAccess, 'isProvisioningWorkspace' | 'isRefreshingHostRuntime'>
  >;
}

export function createRuntimeAccessFixture({
  conversation,
  local,
  handoff,
  busy,
}: RuntimeAccessOverrides = {}) {
  const runtimeHandoff = { ...IDLE_HANDOFF_VIEW, ...handoff };
  // Overrides replace whole fields. A test that passes host_runtime or runtime_access has to give
  // the complete object, because the default one is not merged into it.
  const shown: Conversation = {
    id: 'c',
    title: null,
    project_id: null,
    status: 'active',
    user_id: 'ada',
    access_role: 'host',
    host_runtime: HERE,
    runtime_access: { placement: 'device', can_submit: true },
    ...conversation,
  };
  // Needed twice: it is part of the result, and it decides whether a missing workspace counts as
  // pending or as failed.
  const isProvisioningWorkspace = busy?.isProvisioningWorkspace ?? false;
  return {
    ...getAgentRuntimeStatus(shown, 'ada', runtimeHandoff, isProvisioningWorkspace),
    runtimeHandoff,
    runtimeAvailability: {
      status: 'connected',
      isAvailable: true,
      composerMessage: null,
      tone: 'info',
      canRetry: false,
      isRetrying: false,
      retry() {},
      ...local,
    },
    isProvisioningWorkspace,
    isRefreshingHostRuntime: busy?.isRefreshingHostRuntime ?? false,
    refreshHostRuntime() {},
    retryWorkspaceProvisioning() {},
    wakeAgent() {},
  } satisfies ConversationRuntimeAccess;
}

/**
 * The actions are passed as separate arguments and become an array, which is empty if there are
 * none.
 */
export const blocked = (
  placement: 'device' | 'cloud' | 'transitioning',
  block_reason: string | null,
  ...available_actions: string[]
) => ({ placement, can_submit: false, block_reason, available_actions });

/**
 * A chat on another person's computer. The device ID differs from the local one, and the caller
 * chooses the connection status.
 */
export const shared = (status: string, reason = 'runtime_offline'): Partial<Conversation> => ({
  access_role: 'collaborator',
  host_runtime: { ...HERE, device_id: 'theirs', status },
  runtime_access: blocked('device', reason, 'refresh_host'),
});

/**
 * Yields usesCloudRuntime and cloudComposerBlocked, with "wake" as the only action.
 */
export const sleeping: Partial<Conversation> = {
  host_runtime: { location: 'cloud', status: 'offline' },
  runtime_access: blocked('cloud', 'runtime_offline', 'wake'),
};

/**
 * For a chat that counts as remote, this yields workspaceFailed, or workspacePending if the test
 * also sets isProvisioningWorkspace.
 */
export const noWorkspace: Partial<Conversation> = {
  access_role: 'collaborator',
  runtime_access: blocked('device', 'workspace_binding_required', 'retry_workspace'),
};
