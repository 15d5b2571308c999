import { useCallback } from 'react';
import { useConversationBootstrapCache } from './bootstrap-cache';

/** Preloads a conversation. This may remove others from the cache, but never the one with the protected ID. */
type PrefetchConversation = (
  conversationId: string,
  getProtectedConversationId: () => string | null,
) => void;

/**
 * Returns a function that preloads a conversation. Errors are ignored, because they are shown when the user opens the
 * conversation.
 */
export function usePrefetchConversation(): PrefetchConversation {
  const cache = useConversationBootstrapCache();
  return useCallback(
    (conversationId, getProtectedConversationId) => {
      cache.preload(conversationId, { getProtectedConversationId }).catch(() => {});
    },
    [cache],
  );
}
