import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { useLatest } from '../kit/use-latest';
import { removeCommandIdFromDraftKey } from '../services/navigation/chat-session-key';

/** The chat that a composer belongs to. */
export interface ComposerChat {
  scopeKey: string;
  /** The ID of the conversation in the page's URL, or null for a new chat. */
  conversationId: string | null;
  /** The ID of the open conversation. In a new chat, it is set before the page's URL contains it. */
  activeConversationIdRef: RefObject<string | null>;
}

export interface DraftStorageKey {
  /** The key under which the drafts of this chat are stored. */
  key: string;
  /**
   * Returns the chat's current key. After an `await`, use this instead of `key`, because the key changes when a new
   * chat is created.
   */
  latest(): string;
}

/**
 * Returns the key under which a chat stores its draft, files and context items. The key of a new chat changes when the
 * service has created a conversation for it. `moveDraftToConversation` is then called with the old and the new key.
 */
export function useDraftStorageKey(
  { scopeKey, conversationId, activeConversationIdRef }: ComposerChat,
  moveDraftToConversation: (newChatKey: string, conversationKey: string) => void,
): DraftStorageKey {
  const key = conversationId ?? scopeKey;
  const previous = useRef({ key, conversationId });
  const latestKey = useLatest(key);
  useLayoutEffect(() => {
    const { key: previousKey, conversationId: previousConversationId } = previous.current;
    previous.current = { key, conversationId };
    // The new chat now has a conversation, so its drafts must move to the conversation's key.
    if (!previousConversationId && conversationId) moveDraftToConversation(previousKey, key);
  }, [key, conversationId, moveDraftToConversation]);
  return useMemo(
    () => ({
      key,
      // While a new chat is being created, the key of its draft begins with the ID of the first prompt. Removes that ID
      // from the key.
      latest: () => activeConversationIdRef.current ?? removeCommandIdFromDraftKey(latestKey()),
    }),
    [key, activeConversationIdRef, latestKey],
  );
}
