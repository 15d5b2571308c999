import type { ChatRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import type { ConversationRuntime } from '../conversation/runtime/use-conversation-runtime';
import type { ChatAlert } from './chat-alerts';

/** The credits behind the service's own models, as far as they are known. */
export interface CreditsStatus {
  isLoading: boolean;
  isRefreshing: boolean;
  refresh(): void;
  /** The user may turn credits on. */
  canEnable: boolean;
  /** Why the models that the plan includes cannot be used now. */
  includedUsageNotice: { message: string } | null;
}

/** What a prompt may have to wait for. */
export interface GateFacts {
  access: ChatRuntimeAccess;
  runtime: Pick<
    ConversationRuntime,
    'runtimeAvailability' | 'isRuntimeTransitioning' | 'workspacePending' | 'workspaceFailed'
  > & { usesRemoteExecution: boolean };
  arePreferencesResolved: boolean;
  isLoadingConversation: boolean;
  isModelUnavailable: boolean;
  isBalanceUnconfirmed: boolean;
  isWalletOn: boolean;
  credits: CreditsStatus;
}

export type ReadinessNotice = Pick<
  ChatAlert,
  'message' | 'tone' | 'action' | 'secondaryAction' | 'dismissible' | 'loading'
>;

function modelNotice(facts: GateFacts): ReadinessNotice | null {
  const { credits, isModelUnavailable, isBalanceUnconfirmed, isWalletOn } = facts;
  const notice = (message: string, label?: string): ReadinessNotice => ({
    message,
    tone: 'warning',
    dismissible: false,
    loading: false,
    ...(label && {
      action: { label, disabled: credits.isRefreshing, onClick: credits.refresh },
    }),
  });
  if (isModelUnavailable && credits.includedUsageNotice) {
    return notice(credits.includedUsageNotice.message, 'Refresh usage');
  }
  if (isBalanceUnconfirmed) {
    return credits.isLoading
      ? null
      : notice(
          'Your credit balance is temporarily unavailable. Refresh your balance or connect a personal provider.',
          'Refresh balance',
        );
  }
  if (!isModelUnavailable) return null;
  if (isWalletOn) {
    return notice(
      'This model is unavailable. Choose a connected model or check Settings → Billing.',
    );
  }
  return notice(
    credits.canEnable
      ? 'Connect an API key or subscription for this model, or enable credits in Settings → Billing.'
      : 'Connect an API key or subscription for this model.',
  );
}

function disabledReason(facts: GateFacts, notice: ReadinessNotice | null): string | null {
  const { access, runtime } = facts;
  if (access.isOffline) return runtime.runtimeAvailability.composerMessage;
  if (runtime.isRuntimeTransitioning) {
    return 'The runtime is switching. Wait for the switch to finish.';
  }
  if (!facts.arePreferencesResolved) return 'Loading your chat settings. Please wait.';
  if (notice) return notice.message;
  if (facts.isBalanceUnconfirmed) return 'Checking your credit balance. Please wait.';
  return facts.isLoadingConversation ? 'Loading this conversation. Please wait.' : null;
}

export interface ComposerGate {
  isSendBlocked: boolean;
  /** Why nothing can be sent, or what is not as it should be. */
  notice: ReadinessNotice | null;
  disabledReason: string | null;
}

/** Whether a prompt can be sent now, and the one reason that is told when it cannot. */
export function composerGate(facts: GateFacts): ComposerGate {
  const { access } = facts;
  const notice =
    access.blockingReadinessStatus ?? modelNotice(facts) ?? access.localReadinessStatus;
  // The transcript tells of a connection that comes back by itself.
  const isToldElsewhere =
    access.turnConnectionInterrupted &&
    access.localReadinessIsTransientReconnect &&
    notice === access.localReadinessStatus;
  return {
    isSendBlocked:
      access.sendBlocked ||
      !facts.arePreferencesResolved ||
      facts.isBalanceUnconfirmed ||
      facts.isModelUnavailable,
    notice: isToldElsewhere ? null : notice,
    disabledReason: disabledReason(facts, notice),
  };
}

/** Why the agent's suggestions cannot be taken up now. */
export function nextActionsReason({ access, runtime }: Pick<GateFacts, 'access' | 'runtime'>) {
  if (access.isOffline) return runtime.runtimeAvailability.composerMessage;
  if (runtime.isRuntimeTransitioning) return 'Wait for this chat to finish moving.';
  if (runtime.workspacePending) return 'Wait for this chat’s files to finish setting up.';
  if (runtime.workspaceFailed) return 'Try setting up this chat’s files again before sending.';
  return runtime.usesRemoteExecution
    ? 'The host must be online before you can send.'
    : 'Reconnect Vostrel before sending.';
}
