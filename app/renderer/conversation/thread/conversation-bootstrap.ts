import type { Query, QueryClient } from '@tanstack/react-query';
import { PERMANENT_QUERIES } from '../../services/cloud/account-query-client';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';

const MAX_BOOTSTRAPS = 50;

/** The last known state of a conversation, which can be shown before the conversation is loaded. */
export interface ConversationBootstrap {
  /** Always a checkpoint. */
  projection: ActorProjection;
  cachedAt: number;
}

export const getConversationBootstrapQueryKey = (conversationId: string) =>
  [PERMANENT_QUERIES.conversationBootstrap, conversationId] as const;

export const findConversationBootstrapQuery = (
  client: QueryClient,
  conversationId: string,
): Query<ConversationBootstrap> | undefined =>
  client.getQueryCache().find<ConversationBootstrap>({
    queryKey: getConversationBootstrapQueryKey(conversationId),
    exact: true,
  });

export const readConversationBootstrap = (client: QueryClient, conversationId: string | null) =>
  conversationId
    ? (client.getQueryData<ConversationBootstrap>(
        getConversationBootstrapQueryKey(conversationId),
      ) ?? null)
    : null;

/**
 * Marks the cached state of a conversation as outdated, so that it is reloaded when the conversation is next opened.
 */
export function invalidateConversationBootstrap(
  client: QueryClient,
  conversationId: string | null,
): void {
  if (!conversationId) return;
  const queryKey = getConversationBootstrapQueryKey(conversationId);
  // Returns early if the query is already invalidated or doesn't exist, because this runs very often while an answer
  // grows, and `invalidateQueries` is slow.
  if (client.getQueryState(queryKey)?.isInvalidated !== false) return;
  void client.invalidateQueries({ queryKey, exact: true, refetchType: 'none' });
}

/** If too many conversations are cached, removes those that were updated least recently. */
export function evictConversationBootstraps(
  client: QueryClient,
  ...protectedIds: (string | null | undefined)[]
): void {
  const cache = client.getQueryCache();
  const entries = cache.findAll({ queryKey: [PERMANENT_QUERIES.conversationBootstrap] });
  const excess = entries.length - MAX_BOOTSTRAPS;
  if (excess <= 0) return;
  const removable = entries.filter(
    ({ queryKey, state }) =>
      state.fetchStatus === 'idle' && !protectedIds.includes(queryKey[1] as string),
  );
  const oldestFirst = removable.sort((a, b) => a.state.dataUpdatedAt - b.state.dataUpdatedAt);
  for (const entry of oldestFirst.slice(0, excess)) cache.remove(entry);
}
