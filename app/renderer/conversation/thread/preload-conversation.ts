import type { QueryClient } from '@tanstack/react-query';
import type { ActorControl } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import {
  fetchConversationMetadataQuery,
  findConversationMetadataQuery,
} from '../records/conversation-metadata';
import { mergeBootstrapProjection } from './actor-checkpoint';
import {
  type ConversationBootstrap,
  evictConversationBootstraps,
  findConversationBootstrapQuery,
  getConversationBootstrapQueryKey,
  readConversationBootstrap,
} from './conversation-bootstrap';
import { dropLandedPendingSubmissions } from './pending-submissions';

const FRESH_MS = 5000;
const NEWEST_COMMANDS = 5;

export interface PreloadOptions {
  revalidate?: boolean;
  /** Returns the ID of the conversation on the screen, which must stay in the cache. */
  getProtectedConversationId?(): string | null | undefined;
}

const getRevision = ({ projection }: { projection: { control: ActorControl } }) =>
  projection.control.revision;

/**
 * Requests the newest turns of a conversation, and merges them with the cached ones. Returns the cached state if it is
 * newer.
 */
async function fetchBootstrap(
  client: QueryClient,
  conversationId: string,
  signal: AbortSignal,
): Promise<ConversationBootstrap> {
  const fetched = await cloudApi.getActorConversationProjection(conversationId, {
    limit: NEWEST_COMMANDS,
    priority: 'high',
    signal,
  });
  if (fetched.kind !== 'checkpoint') {
    throw new Error('Conversation bootstrap must be a durable checkpoint');
  }
  // Reads the cache again, because an open chat may have published a state during the request.
  const cached = readConversationBootstrap(client, conversationId);
  const projection = mergeBootstrapProjection(cached?.projection, fetched);
  return cached && getRevision(cached) > projection.control.revision
    ? cached
    : { projection, cachedAt: Date.now() };
}

/** Loads a conversation's metadata and newest turns into the cache, so that it opens at once. */
export async function preloadConversation(
  client: QueryClient,
  conversationId: string,
  { revalidate = false, getProtectedConversationId }: PreloadOptions = {},
): Promise<ConversationBootstrap> {
  const previous = readConversationBootstrap(client, conversationId);

  const metadataFetch = fetchConversationMetadataQuery(client, conversationId, { revalidate });
  const metadata = findConversationMetadataQuery(client, conversationId);
  const metadataUpdates = metadata?.state.dataUpdateCount;
  const bootstrapFetch = client.fetchQuery({
    queryKey: getConversationBootstrapQueryKey(conversationId),
    queryFn: ({ signal }) => fetchBootstrap(client, conversationId, signal),
    staleTime: revalidate ? 0 : FRESH_MS,
    retry: false,
  });
  const entry = findConversationBootstrapQuery(client, conversationId);

  /**
   * Removes the loaded turns from the cache again if the conversation's metadata can't be read, because the user may
   * have lost access.
   */
  const undoBootstrap = (stored: ConversationBootstrap) => {
    const current = findConversationMetadataQuery(client, conversationId);
    const isRefreshed =
      current !== undefined &&
      (current !== metadata ||
        current.state.dataUpdateCount !== metadataUpdates ||
        current.state.fetchStatus !== 'idle');
    const cached = readConversationBootstrap(client, conversationId);
    const isUnchanged =
      cached?.cachedAt === stored.cachedAt && getRevision(cached) === getRevision(stored);
    if (isRefreshed || !isUnchanged) return;
    const queryKey = getConversationBootstrapQueryKey(conversationId);
    if (previous) client.setQueryData(queryKey, previous, { updatedAt: previous.cachedAt });
    else client.removeQueries({ queryKey, exact: true });
  };
  const removeFailed = (failure: unknown) => {
    const current = findConversationBootstrapQuery(client, conversationId);
    if (previous || !current || current !== entry) return;
    const { fetchStatus, data, error } = current.state;
    if (fetchStatus === 'idle' && data === undefined && error === failure) {
      client.getQueryCache().remove(current);
    }
  };

  try {
    const [bootstrap] = await Promise.all([bootstrapFetch, metadataFetch]);
    dropLandedPendingSubmissions(client, conversationId, bootstrap.projection);
    evictConversationBootstraps(client, conversationId, getProtectedConversationId?.());
    return bootstrap;
  } catch (error) {
    void bootstrapFetch.then(undoBootstrap, removeFailed);
    throw error;
  }
}
