/*
 * Holds the error and the preparing rows of a chat, and passes changes of its conversation and its
 * activity on to callbacks. The state belongs to one conversation ID and is reset during the
 * render in which that ID changes. Partial changes are merged into the newest state, so the
 * functions that make them stay the same between renders.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { withChanges } from './actor/with-changes';
import type { TranscriptRow } from './rows/transcript-row';

interface ChatUiState {
  error: string | null;
  preparingMessages: TranscriptRow[];
}

interface ChatUiInputs {
  conversationId: string | null;
  conversation: Conversation | null;
  isActorActive: boolean;
  onConversationUpdated(conversation: Conversation): void;
  onBusyChange(isBusy: boolean): void;
}

const EMPTY: ChatUiState = { error: null, preparingMessages: [] };

const SHOWN_ELSEWHERE = ['title', 'permission_mode', 'metadata'] as const;

export function useChatUiState({
  conversationId,
  conversation,
  isActorActive,
  onConversationUpdated,
  onBusyChange,
}: ChatUiInputs) {
  const [uiState, setUIState] = useState(EMPTY);
  const [dismissedError, setDismissedError] = useState<string | null>(null);
  const [shownId, setShownId] = useState(conversationId);
  if (shownId !== conversationId) {
    setShownId(conversationId);
    // A change from null to an ID counts as the same chat getting its ID, so its preparing
    // messages stay. A switch from one ID to another, or back to null, clears them.
    const wasNewChat = shownId === null;
    setUIState(wasNewChat ? { ...uiState, error: null } : EMPTY);
  }

  useEffect(() => onBusyChange(isActorActive), [isActorActive, onBusyChange]);

  const reported = useRef(conversation);
  useEffect(() => {
    const before = reported.current;
    reported.current = conversation;
    // Loading the first conversation or switching to another one isn't an update. Without the ID
    // check, it would be reported as one.
    if (!conversation || before?.id !== conversation.id) return;
    const isChanged = SHOWN_ELSEWHERE.some((field) => before[field] !== conversation[field]);
    if (isChanged) onConversationUpdated(conversation);
  }, [conversation, onConversationUpdated]);

  return {
    uiState,
    setUIState: useCallback(
      (change: Partial<ChatUiState>) => setUIState((state) => withChanges(state, change)),
      [],
    ),
    /** Hides this error if it is still the one that is shown. */
    withdrawError: useCallback(
      (error: string) =>
        setUIState((state) => (state.error === error ? { ...state, error: null } : state)),
      [],
    ),
    dismissedError,
    setDismissedError,
  };
}
