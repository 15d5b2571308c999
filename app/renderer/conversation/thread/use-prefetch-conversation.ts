import { useCallback } from 'react';
import { useConversationBootstrapCache } from './bootstrap-cache';

/** Preloads a conversation, without removing the protected one from the cache. */
type PrefetchConversation = (
  conversationId: string,
  getProtectedConversationId: () => string | null,
) => void;

/**
 * Returns a function that preloads a conversation. It ignores errors: opening the conversation tries again and reports
 * them.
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
