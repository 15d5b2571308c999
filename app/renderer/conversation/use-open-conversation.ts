import { type RefObject, useLayoutEffect, useRef } from 'react';
import { authSession } from '../services/session/auth-session';
import type { Presence } from './sending/pending-prompts';

/** The conversation on screen, for what ends after the user may have left it. */
export interface OpenConversation {
  /** The address may not name it yet. */
  activeConversationIdRef: RefObject<string | null>;
  /** The one that this page made. */
  locallyCreatedConversationIdRef: RefObject<string | null>;
  shownConversationId(): string | null;
  presence(conversationId: string | null): Presence;
}

export function useOpenConversation(
  accountId: string,
  conversationId: string | null,
): OpenConversation {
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
    presence(id) {
      if (authSession.getState().user?.id !== accountId) return 'signed-out';
      return id === shownConversationId() ? 'here' : 'elsewhere';
    },
  };
}
