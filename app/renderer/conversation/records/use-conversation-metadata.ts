/*
 * Reads one conversation from the shared query cache for a page and lets the page change it. An ID
 * given by the caller comes first; without one, the hook follows the conversation that
 * `setConversation` has adopted. Writes to the active conversation carry a token taken during
 * render, so a change is dropped if the cache entry has been removed since.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  type ConversationChange,
  type ConversationWriteToken,
  conversationWriteToken,
  getConversationMetadataQueryOptions,
  storeConversationMetadata,
  updateCachedConversation,
} from './conversation-metadata';

const LOST_STATUSES: readonly unknown[] = [403, 404];

const getStatus = (error: unknown) => (error as { status?: unknown } | null)?.status;

export interface ConversationMetadata {
  conversation: Conversation | null;
  setConversation(change: ConversationChange): void;
  isLoading: boolean;
  error: string | null;
  /** Whether the service has denied access to the conversation, or doesn't have it. */
  accessLost: boolean;
  writeToken: ConversationWriteToken | null;
}

/**
 * Returns the metadata of an open conversation. While `conversationId` is null, returns the metadata of the
 * conversation that the page has just created.
 */
export function useConversationMetadata(conversationId: string | null): ConversationMetadata {
  const client = useQueryClient();
  const [adopted, setAdopted] = useState<ConversationWriteToken | null>(null);
  // An adoption ends once the caller passes an ID, so a later return to null starts empty instead
  // of showing the old conversation.
  if (adopted && conversationId) setAdopted(null);
  const adoption = conversationId ? null : adopted;
  const activeId = conversationId ?? adoption?.conversationId ?? null;

  // Hooks can't be called conditionally, so without an ID the query is disabled under a
  // placeholder key. It still counts as pending then, hence the ID check in `isLoading`.
  const { data, error, isPending } = useQuery({
    ...getConversationMetadataQueryOptions(client, activeId ?? 'inactive'),
    enabled: activeId !== null,
    refetchOnWindowFocus: false,
    refetchOnReconnect: true,
  });
  const conversation = (activeId !== null && data) || null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the token must be renewed whenever `data` changes
  const writeToken = useMemo(
    () => (activeId ? conversationWriteToken(client, activeId) : null),
    [client, activeId, data],
  );

  const setConversation = (change: ConversationChange) => {
    if (change === null || typeof change === 'function') {
      if (!activeId) return;
      updateCachedConversation(client, activeId, change, writeToken ?? adoption);
      if (change === null && adoption) setAdopted(null);
      return;
    }
    if (conversationId && change.id !== conversationId) return;
    const isActive = change.id === activeId;
    // The token belongs to the active conversation. With another ID it would count as expired, and
    // nothing would be stored.
    const stored = storeConversationMetadata(client, change, isActive ? writeToken : null);
    // With no ID, storing conversation 'n' adopts it, and the next render reads 'n' from the
    // cache.
    if (!conversationId && stored && !isActive) {
      setAdopted(conversationWriteToken(client, stored.id));
    }
  };

  return {
    conversation,
    setConversation,
    isLoading: activeId !== null && isPending,
    error: activeId !== null && error ? error.message : null,
    accessLost: activeId !== null && LOST_STATUSES.includes(getStatus(error)),
    writeToken,
  };
}
