import { type RefObject, useLayoutEffect, useRef } from 'react';
import { authSession } from '../services/session/auth-session';
import type { Presence } from './sending/pending-prompts';

/** Tracks which conversation is open, so that operations can check whether the user has left it. */
export interface OpenConversation {
  /** The ID of the open conversation. In a new chat, it is set before the page's URL contains it. */
  activeConversationIdRef: RefObject<string | null>;
  /** The conversation that was created for this page. */
  locallyCreatedConversationIdRef: RefObject<string | null>;
  shownConversationId(): string | null;
  presence(conversationId: string | null): Presence;
}

/** Tracks the conversation of a chat page. `conversationId` is the ID in the page's URL. */
export function useOpenConversationTracker(
  accountId: string,
  conversationId: string | null,
): OpenConversation {
  // The ID of the page's conversation. For a new conversation, this and `locallyCreatedConversationIdRef` are set
  // before the URL contains the ID.
  const activeConversationIdRef = useRef(conversationId);
  const locallyCreatedConversationIdRef = useRef<string | null>(null);
  useLayoutEffect(() => {
    activeConversationIdRef.current = conversationId;
    locallyCreatedConversationIdRef.current = null;
  }, [conversationId]);

  const shownConversationId = () => activeConversationIdRef.current ?? conversationId;
  return {
    activeConversationIdRef,
    locallyCreatedConversationIdRef,
    shownConversationId,
    // Asynchronous operations call this to check whether their conversation is still on the screen.
    presence(id) {
      if (authSession.getState().user?.id !== accountId) return 'signed-out';
      return id === shownConversationId() ? 'here' : 'elsewhere';
    },
  };
}
