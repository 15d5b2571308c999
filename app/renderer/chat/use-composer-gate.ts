/*
 * Works out whether the composer can send and what to tell the user if it can't. The session's
 * state is first reduced to a composer state and a runtime access, and the access then supplies
 * the interrupted-turn flag for the send facts. Those facts are published to the session's
 * `sendConditions` and also turned into the notice, so both rest on the same values. Memoizing the
 * facts keeps the publishing effect from running after every render.
 */
import { useLayoutEffect, useMemo, useSyncExternalStore } from 'react';
import {
  isGitHubSyncInFlight,
  subscribeGitHubSyncInFlight,
} from '../changes/git-bar/github-sync-registry';
import { resolveChatRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import { listSendObstacles, type SendConditions } from '../conversation/sending/send-obstacles';
import type { ChatPageProps } from './chat-page-props';
import { deriveComposerState } from './composer-state';
import { createSendObstacleNotice } from './obstacle-notice';
import { useStopProgressNotice } from './stop-progress';
import type { ChatSession } from './use-chat-session';
import { useIsComposerReplacedByPermissionRequest } from './use-is-composer-replaced';
import { useHostStatusForNewChats } from './use-new-chat-host';

/**
 * Stands in for `subscribe` when there is no marking. It lives at module level because React
 * subscribes again whenever it gets a different function.
 */
const nothing = () => () => {};

/**
 * Collects everything that can prevent the next prompt from being sent. Returns the same object as long as nothing
 * changes.
 */
function useSendFacts(
  { thread, chat, runtime, parts, marking }: ChatSession,
  isTurnInterrupted: boolean,
  { conversationId, activeProject }: Pick<ChatPageProps, 'conversationId' | 'activeProject'>,
) {
  const { credits, areModelsKnown, modelAccess } = parts;
  const { isModelUnavailable } = modelAccess;
  const { access: place } = runtime;
  const isLoadingChat = thread.isLoading;
  const isQuestionOpen = useIsComposerReplacedByPermissionRequest(
    chat.pendingPermissionPrompt,
    conversationId,
  );
  const areSettingsLoading = !parts.arePreferencesResolved;
  const usageNotice = credits.usageNotice?.message;
  const { isWalletOn } = parts.reach;
  const canEnableCredits = credits.billing?.wallet_spend_mode === 'user_choice';
  // While the models aren't known yet, an unavailable model counts as an unknown balance. Once
  // they are known, the same flag is reported as `isModelUnavailable` instead.
  const isBalanceUnknown =
    modelAccess.isBalanceUnconfirmed || (isModelUnavailable && !areModelsKnown);
  const isBalanceLoading = !credits.isKnown;
  // The snapshot is a boolean, so phase changes that don't enter or leave 'preparing' cause no
  // render. Without a marking it is false.
  const isMarkBusy = useSyncExternalStore(
    marking?.phase.subscribe ?? nothing,
    () => marking?.phase.getSnapshot() === 'preparing',
  );
  // Both must be null, so a conversation that the thread already holds ends the new-chat state
  // even if the page has no ID yet. The host check then receives null instead of the project.
  const isNew = conversationId === null && thread.conversation === null;
  const isNewChatHostAway = useHostStatusForNewChats(isNew ? activeProject : null).isHostOffline;
  const projectId = activeProject?.id ?? null;
  const isGitHubSyncing = useSyncExternalStore(subscribeGitHubSyncInFlight, () =>
    isGitHubSyncInFlight(projectId),
  );
  // A new fact must also be added to the dependencies, or the published object keeps its old
  // value.
  return useMemo(
    (): SendConditions => ({
      place,
      isTurnInterrupted,
      isLoadingChat,
      isNewChatHostAway,
      isQuestionOpen,
      areSettingsLoading,
      isModelUnavailable: isModelUnavailable && areModelsKnown,
      usageNotice,
      isWalletOn,
      canEnableCredits,
      isBalanceUnknown,
      isBalanceLoading,
      isGitHubSyncing,
      isMarkBusy,
    }),
    [
      place,
      isTurnInterrupted,
      isLoadingChat,
      isNewChatHostAway,
      isQuestionOpen,
      areSettingsLoading,
      isModelUnavailable,
      areModelsKnown,
      usageNotice,
      isWalletOn,
      canEnableCredits,
      isBalanceUnknown,
      isBalanceLoading,
      isGitHubSyncing,
      isMarkBusy,
    ],
  );
}

/** Determines what prevents the user from sending prompts at the moment, and creates the notices about it. */
export function useComposerAvailability(session: ChatSession, page: ChatPageProps) {
  const { thread, chat, runtime, ui, liveRows, isTurnActive, parts } = session;
  const { credits } = parts;
  const stop = useStopProgressNotice(thread.threadStore.state, chat.isActorStopping);
  // `isUnread` means that loading failed before any control state arrived, in contrast to an error
  // in a chat that already has one.
  const composer = deriveComposerState({
    pageError: ui.uiState.error,
    loadError: thread.error,
    dismissedError: ui.dismissedError,
    isLoading: thread.isLoading,
    isUnread: thread.error !== null && thread.threadStore.state.control === null,
    isActorActive: isTurnActive,
    isActorStopping: stop.stopping,
    rowCount: liveRows.length,
    areModelsKnown: parts.areModelsKnown,
    hasUsableModel: parts.modelAccess.hasUsableModel,
  });
  const access = resolveChatRuntimeAccess({
    placement: runtime.access,
    isLoadingConversation: thread.isLoading,
    connectionStatus: chat.connectionStatus,
    hasConnectedOnce: chat.hasConnectedOnce,
    turnActive: isTurnActive,
  });
  // Must follow the access calculation, which tells whether the connection was interrupted during
  // a turn.
  const sendFacts = useSendFacts(session, access.turnConnectionInterrupted, page);
  const { sendConditions } = session;
  // A layout effect publishes the facts before the browser paints, so the conditions are already
  // current when the user sees the matching composer. The effect runs again only when the facts or
  // their receiver change.
  useLayoutEffect(() => sendConditions.publish(sendFacts), [sendConditions, sendFacts]);
  const notice = createSendObstacleNotice(listSendObstacles(sendFacts), {
    place: runtime.access,
    credits: { isRefreshing: credits.refreshing, refresh: credits.refresh },
  });
  return { access, composer, sendFacts, notice, stopNotice: stop.notice };
}
