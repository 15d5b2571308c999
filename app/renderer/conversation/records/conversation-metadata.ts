import type { Query, QueryClient } from '@tanstack/react-query';
import { PERMANENT_QUERIES } from '../../services/cloud/account-query-client';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';

const FRESH_MS = 5000;
const KEPT_MS = 5 * 60_000;

/** The key of the cached conversations. All screens read the same records. */
export const CONVERSATION_METADATA = 'conversation-metadata';

export const conversationMetadataKey = (id: string) => [CONVERSATION_METADATA, id] as const;

/**
 * Permission to change a conversation's cache entry. It expires when the entry is removed, so that a late response
 * can't restore the entry.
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

export const findConversationMetadataQuery = (client: QueryClient, id: string): Query | undefined =>
  client.getQueryCache().find({ queryKey: conversationMetadataKey(id), exact: true });

export const readCachedConversation = (client: QueryClient, id: string | null) =>
  id ? (client.getQueryData<Conversation>(conversationMetadataKey(id)) ?? null) : null;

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
  id: string,
  token?: ConversationWriteToken | null,
): boolean =>
  !token ||
  (token.conversationId === id &&
    findConversationMetadataQuery(client, id) === token.queryIdentity);

export function getConversationTitleRecord(
  client: QueryClient,
  id: string,
): ConversationTitleRecord | undefined {
  const entry = findConversationMetadataQuery(client, id);
  return entry && titleRecords.get(entry);
}

/** Returns the conversation with the user's latest title if the service's response is older than that. */
export function reconcileConversationTitle(
  client: QueryClient,
  conversation: Conversation,
): Conversation {
  const known = getConversationTitleRecord(client, conversation.id);
  if (!known) return conversation;
  const updatedAt = conversation.updated_at ?? '';
  if (known.pending > 0 || updatedAt <= known.updatedAt) {
    return { ...conversation, title: known.title };
  }
  Object.assign(known, {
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

export function updateCachedConversation(
  client: QueryClient,
  id: string,
  change: ConversationChange,
  token?: ConversationWriteToken | null,
): Conversation | null {
  const held = readCachedConversation(client, id);
  if (!isWriteTokenCurrent(client, id, token)) return held;
  if (change === null) {
    removeConversationFromCache(client, id);
    return null;
  }
  const next = typeof change === 'function' ? change(held) : change;
  return next?.id === id ? storeConversationMetadata(client, next, token) : held;
}

/**
 * Applies a title that was set in another window or by another person. It replaces a title that the user has entered
 * here.
 */
export function applyExternalTitle(client: QueryClient, id: string, title: string | null): void {
  const known = getConversationTitleRecord(client, id);
  if (known) Object.assign(known, { title, confirmedTitle: title });
  updateCachedConversation(client, id, (held) =>
    held && held.title !== title ? { ...held, title } : held,
  );
}

export const ensureConversationCached = (client: QueryClient, conversation: Conversation) =>
  readCachedConversation(client, conversation.id) ??
  storeConversationMetadata(client, conversation);

/** Removes a conversation's metadata and turns from the cache. */
export function removeConversationFromCache(client: QueryClient, id: string | null): void {
  if (!id) return;
  for (const queryKey of [
    conversationMetadataKey(id),
    [PERMANENT_QUERIES.conversationBootstrap, id],
  ]) {
    void client.cancelQueries({ queryKey, exact: true });
    client.removeQueries({ queryKey, exact: true });
  }
}

export async function fetchConversationMetadata(
  client: QueryClient,
  id: string,
  signal?: AbortSignal,
): Promise<Conversation> {
  const entry = findConversationMetadataQuery(client, id);
  const updates = entry?.state.dataUpdateCount;
  // Without cached turns, the page can't show the chat before this request has ended, so it gets a high priority.
  const hasTurns = client.getQueryData([PERMANENT_QUERIES.conversationBootstrap, id]) !== undefined;
  const priority = hasTurns ? 'auto' : 'high';
  const fetched = await cloudApi.getConversation(id, { priority, signal });
  const isCurrent =
    !signal?.aborted &&
    entry !== undefined &&
    findConversationMetadataQuery(client, id) === entry &&
    entry.state.dataUpdateCount === updates;
  if (isCurrent) return reconcileConversationTitle(client, fetched);
  const held = readCachedConversation(client, id);
  if (held) return held;
  throw new Error('Conversation metadata request was superseded');
}

export const getConversationMetadataQueryOptions = (client: QueryClient, id: string) => ({
  queryKey: conversationMetadataKey(id),
  queryFn: ({ signal }: { signal: AbortSignal }) => fetchConversationMetadata(client, id, signal),
  staleTime: FRESH_MS,
  gcTime: KEPT_MS,
  retry: false as const,
});

const MAX_READS = 3;

export async function fetchConversationMetadataQuery(
  client: QueryClient,
  id: string,
  { revalidate = false } = {},
): Promise<Conversation> {
  const query = getConversationMetadataQueryOptions(client, id);
  if (!revalidate) return client.fetchQuery(query);
  for (let reads = 1; ; reads++) {
    const before = findConversationMetadataQuery(client, id)?.state;
    const fetched = await client.fetchQuery({ ...query, staleTime: 0 });
    const updates = findConversationMetadataQuery(client, id)?.state.dataUpdateCount ?? 0;
    // Whether the response was discarded because a title or a setting was changed during the request.
    const isDropped = updates > (before?.dataUpdateCount ?? 0) + 1;
    const isOlder = before?.fetchStatus === 'fetching';
    if ((!isDropped && !isOlder) || reads === MAX_READS) return fetched;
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
  const known = titleRecords.get(token.queryIdentity) ?? {
    title: current.title,
    confirmedTitle: current.title,
    updatedAt: current.updated_at ?? '',
    pending: 0,
    tail: Promise.resolve(),
  };
  titleRecords.set(token.queryIdentity, known);
  const show = () =>
    updateCachedConversation(client, id, (held) => held && { ...held, title: known.title }, token);

  known.title = title;
  known.unsavedTitle = undefined;
  known.pending++;
  show();
  const renamed = known.tail.then(async () => {
    if (!isWriteTokenCurrent(client, id, token)) return;
    try {
      const answer = await cloudApi.updateConversation(id, { title });
      known.confirmedTitle = answer.title;
      known.updatedAt = answer.updated_at ?? known.updatedAt;
    } catch (error) {
      if (known.title === title) known.unsavedTitle = title;
      throw error;
    } finally {
      known.pending--;
      if (known.pending === 0) known.title = known.confirmedTitle;
      show();
    }
  });
  known.tail = renamed.catch(() => {});
  return renamed;
}
