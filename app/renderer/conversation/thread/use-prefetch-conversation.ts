import { useCallback } from 'react';
import { useConversationBootstrapCache } from './bootstrap-cache';

/** Reads a conversation ahead of its opening; the protected one is never dropped for it. */
type PrefetchConversation = (
  conversationId: string,
  getProtectedConversationId: () => string | null,
) => void;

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
