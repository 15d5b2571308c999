/*
 * Polls the cloud record of a conversation and copies its placement into the query cache. The loop
 * lives in an effect and ends when its abort signal fires, on unmount or when the ID changes.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { wait } from '../../services/cloud/wait';
import { remoteHostConversationId } from '../../services/placement/conversation-placement';
import { conversationWriteToken, updateCachedConversation } from '../records/conversation-metadata';

const POLL_MS = 15_000;

/**
 * Reads a conversation regularly while it runs on another computer or is being moved, because this window isn't
 * notified when a computer connects or disconnects.
 */
export function useTransitioningConversationPolling(
  conversation: Conversation | null,
  intervalMs = POLL_MS,
): void {
  const client = useQueryClient();
  const isMoving = conversation?.runtime_access?.placement === 'transitioning';
  // Null means that no polling is needed. The effect depends on this ID and not on the
  // conversation object, so an updated record doesn't restart the interval.
  const polledId = remoteHostConversationId(conversation) ?? (isMoving ? conversation.id : null);

  useEffect(() => {
    if (!polledId) return;
    const abortController = new AbortController();
    const { signal } = abortController;
    async function poll(id: string) {
      while (!signal.aborted) {
        await wait(intervalMs, signal);
        // Taken before the read, so that the token predates any cache write made while the request
        // is under way.
        const token = conversationWriteToken(client, id);
        const fresh = await cloudApi.getConversation(id, { signal }).catch(() => null);
        // A failed read gives null, whose ID doesn't match, so the loop tries again after the next
        // interval.
        if (signal.aborted || fresh?.id !== id) continue;
        const { host_runtime, runtime_access } = fresh;
        // Only these two fields are replaced. The rest of the cached conversation keeps its
        // current values.
        const place = { host_runtime, runtime_access };
        updateCachedConversation(
          client,
          id,
          (current) => current && { ...current, ...place },
          token,
        );
      }
    }
    poll(polledId).catch(() => {});
    return () => abortController.abort();
  }, [client, polledId, intervalMs]);
}
