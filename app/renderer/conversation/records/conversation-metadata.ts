import type { Query, QueryClient } from '@tanstack/react-query';
import { PERMANENT_QUERIES } from '../../services/cloud/account-query-client';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';

const FRESH_MS = 5000;
const KEPT_MS = 5 * 60_000;

/** The key of the cached conversations. All screens read the same records. */
export const CONVERSATION_METADATA = 'conversation-metadata';

export const conversationMetadataKey = (conversationId: string) =>
  [CONVERSATION_METADATA, conversationId] as const;

/**
 * A token that is needed to change a conversation's cache entry. It expires when the entry is removed, so that a late
 * response can't restore the entry.
 */
export interface ConversationWriteToken {
  readonly conversationId: string;
  readonly queryIdentity: Query;
}

/**
 * The title that is shown for a conversation, and the last one that the service has confirmed. They differ while a new
 * title is being saved.
 */
export interface ConversationTitleRecord {
  title: string | null;
  confirmedTitle: string | null;
  /** The last title that the user has entered, if it could not be saved. */
  unsavedTitle?: string;
  updatedAt: string;
  pending: number;
  tail: Promise<unknown>;
}

const titleRecords = new WeakMap<Query, ConversationTitleRecord>();

export const findConversationMetadataQuery = (
  client: QueryClient,
  conversationId: string,
): Query | undefined =>
  client.getQueryCache().find({ queryKey: conversationMetadataKey(conversationId), exact: true });

export const readCachedConversation = (client: QueryClient, conversationId: string | null) =>
  conversationId
    ? (client.getQueryData<Conversation>(conversationMetadataKey(conversationId)) ?? null)
    : null;

export function conversationWriteToken(
  client: QueryClient,
  conversationId: string,
): ConversationWriteToken {
  const queryKey = conversationMetadataKey(conversationId);
  const queryIdentity =
    findConversationMetadataQuery(client, conversationId) ??
    client.getQueryCache().build(client, client.defaultQueryOptions({ queryKey, gcTime: KEPT_MS }));
  return { conversationId, queryIdentity: queryIdentity as Query };
}

export const isWriteTokenCurrent = (
  client: QueryClient,
  conversationId: string,
  token?: ConversationWriteToken | null,
): boolean =>
  !token ||
  (token.conversationId === conversationId &&
    findConversationMetadataQuery(client, conversationId) === token.queryIdentity);

export function getConversationTitleRecord(
  client: QueryClient,
  conversationId: string,
): ConversationTitleRecord | undefined {
  const entry = findConversationMetadataQuery(client, conversationId);
  return entry && titleRecords.get(entry);
}

/**
 * Returns the conversation as received from the service, but with its latest known title. The received title is
 * outdated if the title was changed during the request.
 */
export function reconcileConversationTitle(
  client: QueryClient,
  conversation: Conversation,
): Conversation {
  const titleRecord = getConversationTitleRecord(client, conversation.id);
  if (!titleRecord) return conversation;
  const updatedAt = conversation.updated_at ?? '';
  if (titleRecord.pending > 0 || updatedAt <= titleRecord.updatedAt) {
    return { ...conversation, title: titleRecord.title };
  }
  Object.assign(titleRecord, {
    title: conversation.title,
    confirmedTitle: conversation.title,
    updatedAt,
  });
  return conversation;
}

export function storeConversationMetadata(
  client: QueryClient,
  conversation: Conversation,
  token?: ConversationWriteToken | null,
): Conversation | null {
  const { id } = conversation;
  if (!isWriteTokenCurrent(client, id, token)) return readCachedConversation(client, id);
  const reconciled = reconcileConversationTitle(client, conversation);
  client.setQueryData(conversationMetadataKey(id), reconciled);
  return reconciled;
}

export type ConversationChange =
  Conversation | null | ((held: Conversation | null) => Conversation | null);

/**
 * Changes a conversation in the cache, or removes it if `change` is null. Does nothing if `token` has expired. Returns
 * the conversation that is in the cache afterwards.
 */
export function updateCachedConversation(
  client: QueryClient,
  conversationId: string,
  change: ConversationChange,
  token?: ConversationWriteToken | null,
): Conversation | null {
  const cached = readCachedConversation(client, conversationId);
  if (!isWriteTokenCurrent(client, conversationId, token)) return cached;
  if (change === null) {
    removeConversationFromCache(client, conversationId);
    return null;
  }
  const changed = typeof change === 'function' ? change(cached) : change;
  return changed?.id === conversationId
    ? storeConversationMetadata(client, changed, token)
    : cached;
}

/**
 * Applies a title that was set in another window or by another person. It replaces even a title that the user has just
 * entered in this window.
 */
export function applyExternalTitleChange(
  client: QueryClient,
  conversationId: string,
  title: string | null,
): void {
  const titleRecord = getConversationTitleRecord(client, conversationId);
  if (titleRecord) Object.assign(titleRecord, { title, confirmedTitle: title });
  updateCachedConversation(client, conversationId, (held) =>
    held && held.title !== title ? { ...held, title } : held,
  );
}

export const ensureConversationCached = (client: QueryClient, conversation: Conversation) =>
  readCachedConversation(client, conversation.id) ??
  storeConversationMetadata(client, conversation);

/** Removes a conversation's metadata and turns from the cache. */
export function removeConversationFromCache(
  client: QueryClient,
  conversationId: string | null,
): void {
  if (!conversationId) return;
  for (const queryKey of [
    conversationMetadataKey(conversationId),
    [PERMANENT_QUERIES.conversationBootstrap, conversationId],
  ]) {
    void client.cancelQueries({ queryKey, exact: true });
    client.removeQueries({ queryKey, exact: true });
  }
}

/**
 * Requests a conversation. If it was changed in the cache during the request, returns the cached conversation instead.
 */
export async function fetchConversationMetadata(
  client: QueryClient,
  conversationId: string,
  signal?: AbortSignal,
): Promise<Conversation> {
  const entry = findConversationMetadataQuery(client, conversationId);
  const updateCountBefore = entry?.state.dataUpdateCount;
  // Whether turns are cached. If not, this request gets a high priority, because the page can't show the chat before
  // the response.
  const hasTurns =
    client.getQueryData([PERMANENT_QUERIES.conversationBootstrap, conversationId]) !== undefined;
  const priority = hasTurns ? 'auto' : 'high';
  const fetched = await cloudApi.getConversation(conversationId, { priority, signal });
  // Whether the response is still up to date. It isn't if the cache entry was changed, removed or replaced during the
  // request.
  const isCurrent =
    !signal?.aborted &&
    entry !== undefined &&
    findConversationMetadataQuery(client, conversationId) === entry &&
    entry.state.dataUpdateCount === updateCountBefore;
  if (isCurrent) return reconcileConversationTitle(client, fetched);
  const cached = readCachedConversation(client, conversationId);
  if (cached) return cached;
  throw new Error('Conversation metadata request was superseded');
}

export const getConversationMetadataQueryOptions = (
  client: QueryClient,
  conversationId: string,
) => ({
  queryKey: conversationMetadataKey(conversationId),
  queryFn: ({ signal }: { signal: AbortSignal }) =>
    fetchConversationMetadata(client, conversationId, signal),
  staleTime: FRESH_MS,
  gcTime: KEPT_MS,
  retry: false as const,
});

const MAX_READS = 3;

/** Returns a conversation from the cache or the service. With `revalidate`, always requests the latest version. */
export async function fetchConversationMetadataQuery(
  client: QueryClient,
  conversationId: string,
  { revalidate = false } = {},
): Promise<Conversation> {
  const query = getConversationMetadataQueryOptions(client, conversationId);
  if (!revalidate) return client.fetchQuery(query);
  const readQueryState = () => findConversationMetadataQuery(client, conversationId)?.state;
  for (let attempt = 1; ; attempt++) {
    const before = readQueryState();
    const fetched = await client.fetchQuery({ ...query, staleTime: 0 });
    const updateCount = (readQueryState()?.dataUpdateCount ?? 0) - (before?.dataUpdateCount ?? 0);
    const wasChangedMeanwhile = updateCount > 1;
    // Whether the response may be outdated. If a request was already running, `fetchQuery` returns its response instead
    // of sending a new one.
    const mayBeOutdated = before?.fetchStatus === 'fetching';
    const isUsable = !wasChangedMeanwhile && !mayBeOutdated;
    if (isUsable || attempt === MAX_READS) return fetched;
  }
}

/** Shows the new title at once and saves it. Renames of one conversation are saved one after the other. */
export async function renameConversation(
  client: QueryClient,
  conversation: Conversation,
  newTitle: string,
): Promise<void> {
  const { id } = conversation;
  const title = newTitle.trim();
  const current = readCachedConversation(client, id) ?? conversation;
  if (!title || title === current.title) return;
  ensureConversationCached(client, current);
  const token = conversationWriteToken(client, id);
  const titleRecord = titleRecords.get(token.queryIdentity) ?? {
    title: current.title,
    confirmedTitle: current.title,
    updatedAt: current.updated_at ?? '',
    pending: 0,
    tail: Promise.resolve(),
  };
  titleRecords.set(token.queryIdentity, titleRecord);
  const show = () =>
    updateCachedConversation(
      client,
      id,
      (current) => current && { ...current, title: titleRecord.title },
      token,
    );

  titleRecord.title = title;
  titleRecord.unsavedTitle = undefined;
  titleRecord.pending++;
  show();
  const renamed = titleRecord.tail.then(async () => {
    if (!isWriteTokenCurrent(client, id, token)) return;
    try {
      const response = await cloudApi.updateConversation(id, { title });
      titleRecord.confirmedTitle = response.title;
      titleRecord.updatedAt = response.updated_at ?? titleRecord.updatedAt;
    } catch (error) {
      if (titleRecord.title === title) titleRecord.unsavedTitle = title;
      throw error;
    } finally {
      titleRecord.pending--;
      if (titleRecord.pending === 0) titleRecord.title = titleRecord.confirmedTitle;
      show();
    }
  });
  titleRecord.tail = renamed.catch(() => {});
  return renamed;
}
