/*
 * Gives each account's query client a single cache object through which chat pages reach stored
 * conversation states and pending prompts. The object holds no data of its own: its methods pass
 * the client on to functions in neighboring modules. Publishing also passes on the offline writer,
 * which all conversations of the account share.
 */
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import type { ConversationBootstrapCache } from './chat-thread';
import {
  invalidateConversationBootstrap,
  readConversationBootstrap,
} from './conversation-bootstrap';
import { createOfflineConversationWriter } from './offline-copies';
import {
  claimPendingReplay,
  claimPendingUserRetry,
  hasPendingRecovery,
  listUnlandedPendingSubmissions,
  registerPendingSubmission,
  settlePendingSubmission,
} from './pending-submissions';
import { preloadConversation } from './preload-conversation';
import { publishConversationState } from './publish-conversation-state';
import { persistUnsentPrompts } from './unsent-prompts';

/**
 * A weak map doesn't keep its keys alive, even though the methods of each cache refer to the
 * client that is its key.
 */
const caches = new WeakMap<QueryClient, ConversationBootstrapCache>();

/**
 * Returns the cache with the last known states and the pending prompts of an account's conversations. It exists as long
 * as the account's query client.
 */
export function getConversationBootstrapCache(client: QueryClient): ConversationBootstrapCache {
  // Repeated calls must return the same object, because the setup below should run once per
  // client: a second writer would schedule its offline copies separately from the first.
  const existingCache = caches.get(client);
  if (existingCache) return existingCache;
  const offlineCopies = createOfflineConversationWriter(client);
  persistUnsentPrompts(client);
  const cache: ConversationBootstrapCache = {
    get: (id) => readConversationBootstrap(client, id),
    preload: (id, options) => preloadConversation(client, id, options),
    invalidate: (id) => invalidateConversationBootstrap(client, id),
    publishState: (state, token, options) =>
      publishConversationState(client, offlineCopies, state, token, options),
    listPending: (id) => listUnlandedPendingSubmissions(client, id),
    registerPending: (command, anchor) => registerPendingSubmission(client, command, anchor),
    settlePending: (id, commandId, outcome) =>
      settlePendingSubmission(client, id, commandId, outcome),
    claimReplay: (id, commandId) => claimPendingReplay(client, id, commandId),
    claimUserRetry: (id, commandId) => claimPendingUserRetry(client, id, commandId),
    hasRecoveryPending: (id, commandId) => hasPendingRecovery(client, id, commandId),
  };
  caches.set(client, cache);
  return cache;
}

export const useConversationBootstrapCache = () => getConversationBootstrapCache(useQueryClient());
