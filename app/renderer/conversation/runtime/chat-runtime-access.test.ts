import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import { IDLE_HANDOFF_VIEW, type RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { loadDeviceIdentity } from '../../services/session/device-identity';
import { stubBridge } from '../../services/session/session-fixture';
import {
  type ChatRuntimeFacts,
  type ConversationRuntimeAccess,
  resolveChatRuntimeAccess,
} from './chat-runtime-access';
import type { LocalRuntimeReadiness } from './local-runtime-readiness';
import { runtimePlacement } from './runtime-placement';

const HERE = { location: 'local', status: 'connected', device_id: 'this-device' } as const;

beforeEach(async () => {
  stubBridge().answer(PROJECT_SOURCE_IPC.deviceIdentity, () => ({
    device_id: 'this-device',
    origin_runtime_id: 'this-run',
    suggested_name: 'Desk',
    platform: 'linux',
    runtime_generation: null,
  }));
  await loadDeviceIdentity(false);
});
afterEach(() => vi.unstubAllGlobals());

interface Case {
  conversation?: Partial<Conversation>;
  local?: Partial<LocalRuntimeReadiness>;
  handoff?: Partial<RuntimeHandoffView>;
  busy?: Partial<
    Pick<ConversationRuntimeAccess, 'isProvisioningWorkspace' | 'isRefreshingHostRuntime'>
  >;
  facts?: Partial<ChatRuntimeFacts>;
  says: string | null;
  /** Its buttons; a running one has an ellipsis and cannot be pressed. */
  offers?: string[];
  canType?: boolean;
  canSend?: boolean;
}

function accessOf({ conversation, local, handoff, busy, facts }: Case) {
  const runtimeHandoff = { ...IDLE_HANDOFF_VIEW, ...handoff };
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
  const isProvisioning = busy?.isProvisioningWorkspace ?? false;
  return resolveChatRuntimeAccess({
    placement: {
      ...runtimePlacement(shown, 'ada', runtimeHandoff, isProvisioning),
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
      isProvisioningWorkspace: isProvisioning,
      isRefreshingHostRuntime: busy?.isRefreshingHostRuntime ?? false,
      refreshHostRuntime() {},
      retryWorkspaceProvisioning() {},
      wakeAgent() {},
    },
    connectionStatus: 'connected',
    hasConnectedOnce: true,
    isTextDisabled: false,
    isSendBlocked: false,
    isLoadingConversation: false,
    turnActive: false,
    localReadinessStatus: null,
    ...facts,
  });
}

const blocked = (
  placement: 'device' | 'cloud' | 'transitioning',
  block_reason: string | null,
  ...available_actions: string[]
) => ({ placement, can_submit: false, block_reason, available_actions });

const shared = (status: string, reason = 'runtime_offline'): Partial<Conversation> => ({
  access_role: 'collaborator',
  host_runtime: { ...HERE, device_id: 'theirs', status },
  runtime_access: blocked('device', reason, 'refresh_host'),
});
const sleeping: Partial<Conversation> = {
  host_runtime: { location: 'cloud', status: 'offline' },
  runtime_access: blocked('cloud', 'runtime_offline', 'wake'),
};
const noWorkspace: Partial<Conversation> = {
  access_role: 'collaborator',
  runtime_access: blocked('device', 'workspace_binding_required', 'retry_workspace'),
};
const moveHereAction = { disabled: false, onClick() {} };
const open = { canType: true, canSend: true };

describe('a chat', () => {
  it.each<[string, Case]>([
    ['here', { says: null, ...open }],
    [
      'here, while the window is offline',
      {
        local: { status: 'offline', isAvailable: false },
        facts: {
          isSendBlocked: true,
          localReadinessStatus: { message: 'Interrupted', tone: 'warning' },
        },
        says: 'Interrupted',
        canType: true,
      },
    ],
    [
      'with a host who is there, whatever the runtime here does',
      {
        conversation: {
          ...shared('connected'),
          runtime_access: { placement: 'device', can_submit: true },
        },
        local: { status: 'starting', isAvailable: false },
        facts: { isSendBlocked: true },
        says: null,
        ...open,
      },
    ],
    [
      'with a host who is away',
      {
        conversation: shared('offline'),
        facts: { moveHereAction },
        says: 'The host running this chat is offline. Ask its owner to open Vostrel, or use this computer.',
        offers: ['Check again', 'Use this computer'],
      },
    ],
    [
      'on another computer of its owner, which is off',
      {
        conversation: { ...shared('offline'), access_role: 'host' },
        busy: { isRefreshingHostRuntime: true },
        says: 'The host running this chat is offline. Ask its owner to open Vostrel, or use this computer.',
        offers: ['Checking…'],
      },
    ],
    [
      'with a host of whom nothing is known',
      {
        conversation: { ...shared(''), host_runtime: null },
        says: 'Vostrel can’t confirm whether the host is online. Check again, or use this computer.',
        offers: ['Check again'],
      },
    ],
    [
      'with a host who reconnects',
      {
        conversation: shared('reconnecting', 'runtime_reconnecting'),
        says: 'The host running this chat is reconnecting. Sending is paused until it comes back online.',
        offers: ['Check again'],
      },
    ],
    [
      'with a host who was lost during an answer',
      {
        conversation: shared('reconnecting', 'runtime_reconnecting'),
        facts: { turnActive: true },
        says: 'The host running this response lost its connection. Check again to see whether it finished.',
        offers: ['Check again'],
      },
    ],
    [
      'whose files are being prepared',
      {
        conversation: noWorkspace,
        busy: { isProvisioningWorkspace: true },
        says: 'Setting up this chat’s files… You can send a message when they’re ready.',
      },
    ],
    [
      'whose files could not be prepared',
      {
        conversation: noWorkspace,
        says: 'Vostrel couldn’t prepare this chat’s files. Try again.',
        offers: ['Try again'],
        canType: true,
      },
    ],
    [
      'in the cloud',
      {
        conversation: {
          host_runtime: { location: 'cloud', status: 'connected' },
          runtime_access: { placement: 'cloud', can_submit: true },
        },
        local: { status: 'disconnected', isAvailable: false },
        facts: { isSendBlocked: true },
        says: null,
        ...open,
      },
    ],
    [
      'paused in the cloud',
      {
        conversation: sleeping,
        says: 'This chat is paused to save resources. Resume it to continue.',
        offers: ['Resume'],
      },
    ],
    [
      'waking in the cloud',
      {
        conversation: sleeping,
        handoff: { isWaking: true },
        says: 'Getting this chat ready… This may take a moment.',
        offers: ['Getting ready…'],
      },
    ],
    [
      'going to sleep in the cloud',
      {
        conversation: sleeping,
        handoff: { cloudRuntimeState: 'stopping' },
        says: 'Getting this chat ready… This may take a moment.',
        offers: ['Pausing…'],
      },
    ],
    [
      'broken in the cloud',
      {
        conversation: sleeping,
        handoff: { cloudRuntimeState: 'degraded' },
        says: 'Vostrel couldn’t reconnect to this chat. Try again.',
        offers: ['Try again'],
      },
    ],
    [
      'out of sight in the cloud',
      {
        conversation: { ...sleeping, runtime_access: blocked('cloud', 'runtime_unknown') },
        says: 'Vostrel is checking whether this chat is ready. It will retry automatically.',
      },
    ],
    [
      'on its way to the cloud',
      { conversation: { runtime_access: blocked('transitioning', null) }, says: null },
    ],
  ])('%s', (_, given) => {
    const access = accessOf(given);
    const { message = null, action, secondaryAction } = access.blockingReadinessStatus ?? {};
    const buttons = [action, secondaryAction].filter((button) => button !== undefined);
    expect({
      says: message,
      offers: buttons.map(({ label }) => label),
      canType: !access.composerDisabled,
      canSend: !access.sendBlocked,
    }).toEqual({
      says: given.says,
      offers: given.offers ?? [],
      canType: given.canType ?? false,
      canSend: given.canSend ?? false,
    });
    for (const { label, disabled } of buttons) expect(disabled).toBe(label.endsWith('…'));
  });
});

it('offers to start the runtime here again, unless the chat works in the cloud', () => {
  const local = { status: 'disconnected', isAvailable: false } as const;
  const facts = { localReadinessStatus: { message: 'Gone', tone: 'error' } } as const;
  const offer = (more: Partial<LocalRuntimeReadiness>, conversation?: Partial<Conversation>) =>
    accessOf({ conversation, local: { ...local, ...more }, facts, says: null })
      .localReadinessStatus;
  expect(offer({})).toMatchObject({ message: 'Gone' });
  expect(offer({})?.action).toBeUndefined();
  expect(offer({ canRetry: true, retryLabel: 'Sign in again' })?.action).toMatchObject({
    label: 'Sign in again',
    disabled: false,
  });
  expect(offer({ isRetrying: true })?.action).toMatchObject({
    label: 'Trying again…',
    disabled: true,
  });
  expect(offer({ canRetry: true }, sleeping)).toBeNull();
});

it('tells a turn whose connection is mended from one whose host is gone', () => {
  const turn = (given: Partial<Case>) => {
    const facts = { turnActive: true, ...given.facts };
    const access = accessOf({ says: null, ...given, facts });
    return [access.turnConnectionInterrupted, access.turnHostUnavailable];
  };
  expect(turn({})).toEqual([false, false]);
  expect(turn({ facts: { connectionStatus: 'reconnecting' } })).toEqual([true, false]);
  expect(turn({ local: { status: 'reconnecting', isAvailable: false } })).toEqual([true, false]);
  expect(turn({ local: { status: 'disconnected', isAvailable: false } })).toEqual([false, true]);
  expect(turn({ conversation: shared('offline') })).toEqual([false, true]);
  expect(turn({ local: { status: 'offline', isAvailable: false } })).toEqual([false, false]);
});
