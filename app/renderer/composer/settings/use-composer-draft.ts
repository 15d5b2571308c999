import {
  type RefObject,
  useCallback,
  useLayoutEffect,
  useReducer,
  useState,
  useSyncExternalStore,
} from 'react';
import { useAccountDraft } from '../../services/cloud/account-query-client';
import { composerDraftScopeKey } from '../../services/navigation/chat-session-key';
import { OpenDrafts } from './open-drafts';

interface ComposerDraftInputs {
  projectId: string | null;
  conversationId: string | null;
  /** Where the text of a new chat is while its first prompt is on its way. */
  apartKey?: string | null;
  /** The conversation on screen, which the page's address may not name yet. */
  activeConversationIdRef: RefObject<string | null>;
}

export interface ComposerDraft {
  composerScopeKey: string;
  currentComposerDraft: string;
  /** For the editor, which shows the text already: the page is not drawn anew. */
  onDraftChange(text: string): void;
  /** For texts of the window itself, which take nobody's words away. */
  offerText(text: string): void;
  /** Gives the text of a failed send back to the chat that it came from. */
  restoreDraft(scopeKey: string | null, text: string): void;
}

/** The text that was begun in a chat. */
export function useComposerDraft({
  projectId,
  conversationId,
  apartKey,
  activeConversationIdRef,
}: ComposerDraftInputs): ComposerDraft {
  const openDrafts = useAccountDraft(OpenDrafts);
  const scopeOf = (id: string | null) => composerDraftScopeKey(projectId, id);
  const scopeKey = scopeOf(conversationId);
  const place = apartKey ?? scopeKey;

  const [shown, setShown] = useState({ place, conversationId });
  if (shown.place !== place) {
    setShown({ place, conversationId });
    // A new chat that has received its conversation takes along what was written meanwhile.
    const isSameChat = conversationId !== null && shown.conversationId === null;
    if (isSameChat) openDrafts.move(shown.place, place);
  }

  const currentComposerDraft = useSyncExternalStore(openDrafts.subscribe, () =>
    openDrafts.textOf(place),
  );
  const [, drawAgain] = useReducer((times: number) => times + 1, 0);
  // A page that made place for this one has told only now what was written on it at the very end.
  useLayoutEffect(() => {
    if (openDrafts.textOf(place) !== currentComposerDraft) drawAgain();
  }, [openDrafts, place, currentComposerDraft]);

  return {
    composerScopeKey: scopeKey,
    currentComposerDraft,
    onDraftChange: useCallback((text) => openDrafts.note(place, text), [openDrafts, place]),
    offerText: (text) => openDrafts.offer(place, text),
    restoreDraft(key, text) {
      const created = conversationId ? null : activeConversationIdRef.current;
      openDrafts.putBack(created ? scopeOf(created) : (key ?? scopeKey), text);
    },
  };
}
