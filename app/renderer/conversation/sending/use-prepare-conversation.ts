/*
 * Tells the agent runtime on this computer about a locally hosted chat once that chat has been on
 * the screen for 300 ms, and passes its git timestamp along.
 */
import { useEffect } from 'react';
import { isLocallyHostedConversation } from '../../handoff/locally-hosted-conversation';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getAgentRuntimeApi } from '../../services/platform/main-process';

const DELAY_MS = 300;

const gitUpdatedAt = (conversation: Conversation | null): string | null => {
  const git = conversation?.metadata?.git as { updated_at?: unknown } | null | undefined;
  return typeof git?.updated_at === 'string' ? git.updated_at : null;
};

/** Lets the agent runtime on this computer prepare for the chat that is on the screen. */
export function usePrepareConversation(conversation: Conversation | null, accountId: string): void {
  const conversationId = conversation?.id ?? null;
  const updatedAt = gitUpdatedAt(conversation);
  const isHostedHere = isLocallyHostedConversation(conversation, conversationId, accountId);
  useEffect(() => {
    const prepare = getAgentRuntimeApi()?.sidecar?.prepareConversation;
    if (!isHostedHere || !conversationId || !prepare) return;
    const timer = setTimeout(
      () => void prepare(conversationId, updatedAt).catch(() => {}),
      DELAY_MS,
    );
    // Drops the waiting call when the chat, its timestamp or its host changes, so a user who flips
    // quickly through chats prepares just the one they stay on. A call that has already started
    // goes on.
    return () => clearTimeout(timer);
  }, [conversationId, updatedAt, isHostedHere]);
}
