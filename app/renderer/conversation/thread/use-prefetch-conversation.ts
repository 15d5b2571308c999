import { useCallback } from 'react';
import { useConversationBootstrapCache } from './bootstrap-cache';
import type { PrefetchConversation } from './prefetch-conversation';

/** What can't be read ahead is read when the conversation opens, which then tells why. */
export function usePrefetchConversation(): PrefetchConversation {
  const cache = useConversationBootstrapCache();
  return useCallback(
    (conversationId, getProtectedConversationId) => {
      cache.preload(conversationId, { getProtectedConversationId }).catch(() => {});
    },
    [cache],
  );
}
