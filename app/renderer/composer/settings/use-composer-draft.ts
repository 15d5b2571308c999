import {
  type RefObject,
  useCallback,
  useLayoutEffect,
  useReducer,
  useState,
  useSyncExternalStore,
} from 'react';
import { usePromptDrafts } from '../../services/cloud/account-query-client';
import { composerDraftScopeKey } from '../../services/navigation/chat-session-key';
import { DraftStore } from './draft-store';

interface ComposerDraftInputs {
  projectId: string | null;
  conversationId: string | null;
  /**
   * While a new chat's first prompt is being sent, the chat's text is stored under this key instead of the usual one.
   */
  separateKey?: string | null;
  /** The conversation on screen. The page's URL may not contain its id yet. */
  activeConversationIdRef: RefObject<string | null>;
}

export interface ComposerDraft {
  composerScopeKey: string;
  currentComposerDraft: string;
  /**
   * Stores the text that the user has typed. Doesn't render the page again, because the editor already shows the text.
   */
  onDraftChange(text: string): void;
  /** Adds a suggested text to the draft, without replacing what the user has written. */
  offerText(text: string): void;
  /** Restores an unsent text in the draft of the chat that it came from. */
  restoreDraft(scopeKey: string | null, text: string): void;
}

/** Manages the unsent text of a chat. */
export function useComposerDraft({
  projectId,
  conversationId,
  separateKey,
  activeConversationIdRef,
}: ComposerDraftInputs): ComposerDraft {
  const openDrafts = usePromptDrafts(DraftStore);
  const scopeOf = (id: string | null) => composerDraftScopeKey(projectId, id);
  const scopeKey = scopeOf(conversationId);
  const draftKey = separateKey ?? scopeKey;

  const [shown, setShown] = useState({ place: draftKey, conversationId });
  if (shown.place !== draftKey) {
    setShown({ place: draftKey, conversationId });
    const isSameChat = conversationId !== null && shown.conversationId === null;
    if (isSameChat) openDrafts.move(shown.place, draftKey);
  }

  const currentComposerDraft = useSyncExternalStore(openDrafts.subscribe, () =>
    openDrafts.getText(draftKey),
  );
  const [, drawAgain] = useReducer((times: number) => times + 1, 0);
  // Reads the draft again after mounting, because the previous page stores its last changes only when it unmounts.
  useLayoutEffect(() => {
    if (openDrafts.getText(draftKey) !== currentComposerDraft) drawAgain();
  }, [openDrafts, draftKey, currentComposerDraft]);

  return {
    composerScopeKey: scopeKey,
    currentComposerDraft,
    onDraftChange: useCallback(
      (text) => openDrafts.storeText(draftKey, text),
      [openDrafts, draftKey],
    ),
    offerText: (text) => openDrafts.offerText(draftKey, text),
    restoreDraft(key, text) {
      const created = conversationId ? null : activeConversationIdRef.current;
      openDrafts.restoreText(created ? scopeOf(created) : (key ?? scopeKey), text);
    },
  };
}
