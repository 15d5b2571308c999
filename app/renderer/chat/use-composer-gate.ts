import { resolveChatRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import { composerGate } from './composer-gate';
import { deriveComposerState } from './composer-state';
import { useStopProgressNotice } from './stop-progress';
import type { ChatSession } from './use-chat-session';

/** What the composer can do now, and what is said about it. */
export function useComposerGate(session: ChatSession) {
  const { thread, chat, runtime, ui, rows, pendingTurn, parts } = session;
  const { credits, reach } = parts;
  const { isModelUnavailable, isBalanceUnconfirmed } = parts.modelAccess;
  const stop = useStopProgressNotice(thread.threadStore.state, chat.isActorStopping);
  const isTurnActive = thread.stoppableCommandId !== null || pendingTurn !== null;
  const composer = deriveComposerState({
    pageError: ui.uiState.error,
    loadError: thread.error,
    dismissedError: ui.dismissedError,
    isLoading: thread.isLoading,
    isUnread: thread.error !== null && thread.threadStore.state.control === null,
    hasPermissionPrompt: chat.pendingPermissionPrompt !== null,
    runtime: runtime.runtimeAvailability,
    isActorActive: isTurnActive,
    isActorStopping: stop.stopping,
    rowCount: rows.length,
    areModelsKnown: parts.areModelsKnown,
    hasUsableModel: parts.modelAccess.hasUsableModel,
  });
  const access = resolveChatRuntimeAccess({
    placement: runtime.access,
    isTextDisabled: composer.isTextDisabled,
    isSendBlocked: composer.isSendBlocked,
    isLoadingConversation: thread.isLoading,
    connectionStatus: chat.connectionStatus,
    hasConnectedOnce: chat.hasConnectedOnce,
    turnActive: isTurnActive,
    localReadinessStatus: composer.localReadiness,
  });
  const gate = composerGate({
    access,
    runtime,
    arePreferencesResolved: parts.arePreferencesResolved,
    isLoadingConversation: thread.isLoading,
    isWalletOn: reach.isWalletOn,
    // Until then nobody knows what the models cost.
    isBalanceUnconfirmed: isBalanceUnconfirmed || (isModelUnavailable && !parts.areModelsKnown),
    isModelUnavailable: isModelUnavailable && parts.areModelsKnown,
    credits: {
      isLoading: !credits.isKnown,
      isRefreshing: credits.refreshing,
      refresh: credits.refresh,
      canEnable: credits.billing?.wallet_spend_mode === 'user_choice',
      includedUsageNotice: credits.usageNotice,
    },
  });
  return { access, composer, gate, runtime, stopNotice: stop.notice };
}
