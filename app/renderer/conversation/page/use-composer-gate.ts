/*
 * Derives what a chat's composer allows from the session and the page props. Control runs in a
 * fixed order: the composer state comes first, its blocking flags and local readiness feed the
 * runtime access, and that access feeds the gate. The same turn and loading values enter several
 * steps, so the results describe the same moment.
 */
import type { ChatPageProps } from '../../regions';
import { resolveChatRuntimeAccess } from '../runtime/chat-runtime-access';
import { composerGate } from './composer-gate';
import { deriveComposerState } from './composer-state';
import { useStopProgressNotice } from './stop-progress';
import type { ChatSession } from './use-chat-session';

/** What the composer can do now, and what is said about it. */
export function useComposerGate(session: ChatSession, props: ChatPageProps) {
  const { thread, chat, runtime, ui, rows, pendingTurn } = session;
  const stop = useStopProgressNotice(thread.threadStore.state, chat.isActorStopping);
  // A pending turn counts as active even while there is no command to stop yet.
  const isTurnActive = thread.stoppableCommandId !== null || pendingTurn !== null;
  const composer = deriveComposerState({
    pageError: ui.uiState.error,
    loadError: thread.error,
    dismissedError: ui.dismissedError,
    isLoading: thread.isLoading,
    hasPermissionPrompt: chat.pendingPermissionPrompt !== null,
    runtime: runtime.runtimeAvailability,
    isActorActive: isTurnActive,
    isActorStopping: stop.stopping,
    rowCount: rows.length,
    providersLoaded: props.providersLoaded,
    hasUsableModel: true,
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
  // The model, balance, wallet and credit inputs are constants, so the gate varies only with
  // access, runtime, preferences and loading.
  const gate = composerGate({
    access,
    runtime,
    arePreferencesResolved: session.arePreferencesResolved,
    isLoadingConversation: thread.isLoading,
    isModelUnavailable: false,
    isBalanceUnconfirmed: false,
    isWalletOn: false,
    credits: null,
  });
  return { access, composer, gate, stopNotice: stop.notice };
}
