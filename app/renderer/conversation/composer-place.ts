import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react';
import { useLatest } from '../kit/use-latest';
import { sharedScopeKey } from '../services/navigation/chat-session-key';

/** The chat that a composer belongs to. */
export interface ComposerChat {
  /** Identifies the drafts of a chat that has no conversation yet. */
  scopeKey: string;
  /** From the page's address. Null for a new chat. */
  conversationId: string | null;
  /** The conversation on the screen, which the address may not contain yet. */
  activeConversationIdRef: RefObject<string | null>;
}

export interface ComposerPlace {
  /** The key under which the drafts of this chat are stored. */
  key: string;
  /** Returns the latest key, for a prompt that could not be sent. The chat may have got its conversation since then. */
  latest(): string;
}

/** Returns the key under which a chat stores everything for its next prompt. Calls `move` if the key changes. */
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
    // A page belongs to one chat, so the new ID is that of the conversation that its first prompt has created.
    if (!hadConversation && conversationId) move(from, key);
  }, [key, conversationId, move]);
  return useMemo(
    () => ({ key, latest: () => activeConversationIdRef.current ?? sharedScopeKey(latestKey()) }),
    [key, activeConversationIdRef, latestKey],
  );
}
