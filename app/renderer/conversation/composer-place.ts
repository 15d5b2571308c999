import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { useLatest } from '../kit/use-latest';
import { sharedScopeKey } from '../services/navigation/chat-session-key';

/** The chat whose composer it is. */
export interface ComposerChat {
  /** Names the drafts of a chat that has no conversation yet. */
  scopeKey: string;
  /** Of the page's address; null for a new chat. */
  conversationId: string | null;
  /** The conversation on screen, which the address may not name yet. */
  activeConversationIdRef: RefObject<string | null>;
}

export interface ComposerPlace {
  /** Where the drafts of this chat are. */
  key: string;
  /** Where they are again when a prompt did not leave: its chat may have got its conversation. */
  latest(): string;
}

/** Names where a chat keeps what goes with its next prompt; `move` brings that to a new name. */
export function useComposerPlace(
  { scopeKey, conversationId, activeConversationIdRef }: ComposerChat,
  move: (from: string, to: string) => void,
): ComposerPlace {
  const key = conversationId ?? scopeKey;
  const before = useRef({ key, conversationId });
  const latestKey = useLatest(key);
  useLayoutEffect(() => {
    const { key: from, conversationId: hadConversation } = before.current;
    before.current = { key, conversationId };
    // A page belongs to one chat: what it gets is the conversation that its first prompt made.
    if (!hadConversation && conversationId) move(from, key);
  }, [key, conversationId, move]);
  return useMemo(
    () => ({ key, latest: () => activeConversationIdRef.current ?? sharedScopeKey(latestKey()) }),
    [key, activeConversationIdRef, latestKey],
  );
}
