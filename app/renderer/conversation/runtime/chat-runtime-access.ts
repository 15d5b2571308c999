import type { RuntimeHandoffView } from '../../handoff/runtime-handoff-view';
import { platformCapabilities } from '../../services/session/platform-capabilities';
import type { ChatController } from '../chat-controller';
import type { LocalRuntimeReadiness } from './local-runtime-readiness';
import type { RuntimePlacement } from './runtime-placement';

export interface RuntimeBannerAction {
  label: string;
  disabled: boolean;
  onClick(): void;
}

export interface RuntimeBanner {
  message: string;
  tone: LocalRuntimeReadiness['tone'];
  dismissible: false;
  loading: boolean;
  action?: RuntimeBannerAction;
  secondaryAction?: RuntimeBannerAction;
}

/** Where a conversation runs, and what can be done about it. */
export interface ConversationRuntimeAccess extends RuntimePlacement {
  runtimeAvailability: LocalRuntimeReadiness;
  runtimeHandoff: RuntimeHandoffView;
  isProvisioningWorkspace: boolean;
  isRefreshingHostRuntime: boolean;
  refreshHostRuntime(): void;
  retryWorkspaceProvisioning(): void;
  wakeAgent(): void;
}

export interface ChatRuntimeFacts
  extends Pick<ChatController, 'connectionStatus' | 'hasConnectedOnce'> {
  placement: ConversationRuntimeAccess;
  isTextDisabled: boolean;
  isSendBlocked: boolean;
  isLoadingConversation: boolean;
  turnActive: boolean;
  /** What the composer has to say of the agent runtime here. */
  localReadinessStatus: Pick<RuntimeBanner, 'message' | 'tone'> | null;
  moveHereAction?: Omit<RuntimeBannerAction, 'label'> | null;
}

/** Whether a prompt can be sent now, and why not. */
export interface ChatRuntimeAccess {
  isOffline: boolean;
  composerDisabled: boolean;
  sendBlocked: boolean;
  turnHostUnavailable: boolean;
  turnConnectionInterrupted: boolean;
  blockingReadinessStatus: RuntimeBanner | null;
  localReadinessStatus: RuntimeBanner | null;
  localReadinessIsTransientReconnect: boolean;
}

const banner = (
  tone: RuntimeBanner['tone'],
  message: string,
  rest: Partial<Pick<RuntimeBanner, 'loading' | 'action' | 'secondaryAction'>> = {},
): RuntimeBanner => ({ message, tone, dismissible: false, loading: false, ...rest });

/** Nothing when the action cannot help now; while it runs it cannot be asked for again. */
const actionFor = (
  { runtimeActions }: RuntimePlacement,
  name: string,
  onClick: () => void,
  label: string,
  runningLabel: string | null = null,
): Pick<RuntimeBanner, 'action'> =>
  runtimeActions.includes(name)
    ? { action: { label: runningLabel ?? label, disabled: runningLabel !== null, onClick } }
    : {};

function cloudBanner(placement: ConversationRuntimeAccess): RuntimeBanner {
  const { runtimeHandoff, wakeAgent } = placement;
  const { cloudRuntimeState, isWaking } = runtimeHandoff;
  if (isWaking || placement.cloudLifecycleTransitioning) {
    const running = cloudRuntimeState === 'stopping' ? 'Pausing…' : 'Getting ready…';
    return banner('info', 'Getting this chat ready… This may take a moment.', {
      loading: true,
      ...actionFor(placement, 'wake', wakeAgent, running, running),
    });
  }
  if (placement.cloudConnectionUnknown) {
    const message = 'Vostrel is checking whether this chat is ready. It will retry automatically.';
    return banner('info', message, { loading: true });
  }
  if (cloudRuntimeState === 'degraded') {
    const action = actionFor(placement, 'wake', wakeAgent, 'Try again');
    return banner('warning', 'Vostrel couldn’t reconnect to this chat. Try again.', action);
  }
  return banner(
    'info',
    'This chat is paused to save resources. Resume it to continue.',
    actionFor(placement, 'wake', wakeAgent, 'Resume'),
  );
}

function hostBanner(
  placement: ConversationRuntimeAccess,
  isInterrupted: boolean,
  moveHere: ChatRuntimeFacts['moveHereAction'],
): RuntimeBanner {
  const { refreshHostRuntime, isRefreshingHostRuntime, collaboratorHostStatus } = placement;
  const checking = isRefreshingHostRuntime ? 'Checking…' : null;
  const actions = {
    ...actionFor(placement, 'refresh_host', refreshHostRuntime, 'Check again', checking),
    ...(moveHere && { secondaryAction: { ...moveHere, label: 'Use this computer' } }),
  };
  if (collaboratorHostStatus === 'reconnecting') {
    return isInterrupted
      ? banner(
          'warning',
          'The host running this response lost its connection. Check again to see whether it finished.',
          actions,
        )
      : banner(
          'warning',
          'The host running this chat is reconnecting. Sending is paused until it comes back online.',
          { ...actions, loading: true },
        );
  }
  return banner(
    'warning',
    collaboratorHostStatus === 'unknown'
      ? 'Vostrel can’t confirm whether the host is online. Check again, or use this computer.'
      : 'The host running this chat is offline. Ask its owner to open Vostrel, or use this computer.',
    actions,
  );
}

function blockingBanner(
  { placement, localReadinessStatus, moveHereAction }: ChatRuntimeFacts,
  isOffline: boolean,
  isInterrupted: boolean,
): RuntimeBanner | null {
  if (isOffline) {
    return localReadinessStatus && banner(localReadinessStatus.tone, localReadinessStatus.message);
  }
  if (placement.cloudComposerBlocked) return cloudBanner(placement);
  if (placement.workspacePending) {
    return banner(
      'info',
      'Setting up this chat’s files… You can send a message when they’re ready.',
    );
  }
  if (placement.workspaceFailed) {
    const { retryWorkspaceProvisioning, isProvisioningWorkspace } = placement;
    const preparing = isProvisioningWorkspace ? 'Preparing…' : null;
    return banner(
      'warning',
      'Vostrel couldn’t prepare this chat’s files. Try again.',
      actionFor(placement, 'retry_workspace', retryWorkspaceProvisioning, 'Try again', preparing),
    );
  }
  return placement.collaboratorHostSubmissionBlocked && !placement.usesCloudRuntime
    ? hostBanner(placement, isInterrupted, moveHereAction)
    : null;
}

function localBanner({
  placement,
  localReadinessStatus: local,
}: ChatRuntimeFacts): RuntimeBanner | null {
  if (placement.usesCloudRuntime || !local) return null;
  const { canRetry, isRetrying, retryLabel = 'Try again', retry } = placement.runtimeAvailability;
  if (!canRetry && !isRetrying) return banner(local.tone, local.message);
  const label = isRetrying ? 'Trying again…' : retryLabel;
  const action = { label, disabled: isRetrying, onClick: retry };
  return banner(local.tone, local.message, { action });
}

export function resolveChatRuntimeAccess(facts: ChatRuntimeFacts): ChatRuntimeAccess {
  const { placement, isTextDisabled } = facts;
  const { runtimeAvailability: local, usesCloudRuntime, usesRemoteExecution } = placement;
  const { isRuntimeTransitioning, cloudComposerBlocked, runtimeBlockReason } = placement;
  const { collaboratorHostSubmissionBlocked } = placement;
  const isOffline = local.status === 'offline';
  const isHere = !usesCloudRuntime && !usesRemoteExecution;
  const isLocalReconnect = isHere && local.status === 'reconnecting';

  let composerDisabled = isTextDisabled;
  let sendBlocked = usesCloudRuntime ? isTextDisabled : facts.isSendBlocked;
  if (usesRemoteExecution && !usesCloudRuntime) {
    composerDisabled =
      placement.workspacePending ||
      runtimeBlockReason === 'runtime_offline' ||
      runtimeBlockReason === 'runtime_reconnecting';
    sendBlocked = collaboratorHostSubmissionBlocked;
  }
  const isHostReconnecting =
    !usesCloudRuntime && usesRemoteExecution && placement.collaboratorHostStatus === 'reconnecting';
  const isTransportLost = facts.hasConnectedOnce && facts.connectionStatus !== 'connected';
  const turnConnectionInterrupted =
    !isOffline && facts.turnActive && (isTransportLost || isLocalReconnect || isHostReconnecting);

  const access: ChatRuntimeAccess = {
    isOffline,
    composerDisabled: cloudComposerBlocked || isRuntimeTransitioning || composerDisabled,
    sendBlocked: isOffline || cloudComposerBlocked || isRuntimeTransitioning || sendBlocked,
    turnHostUnavailable:
      !facts.isLoadingConversation &&
      !isRuntimeTransitioning &&
      !isOffline &&
      !isLocalReconnect &&
      (usesRemoteExecution ? collaboratorHostSubmissionBlocked : !local.isAvailable),
    turnConnectionInterrupted,
    blockingReadinessStatus: blockingBanner(facts, isOffline, turnConnectionInterrupted),
    localReadinessStatus: localBanner(facts),
    localReadinessIsTransientReconnect: isLocalReconnect && !local.canRetry,
  };
  const { cloudPromptsQueue } = placement;
  return platformCapabilities().runtime.adjustAccess(access, { cloudPromptsQueue });
}
