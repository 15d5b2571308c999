import { useMemo } from 'react';
import { wait } from '../../services/cloud/wait';
import { useConversationBootstrapCache } from './bootstrap-cache';

/** The longest time for which the previous chat stays visible after a click. */
const MAX_WAIT_MS = 150;

/**
 * Loads the newest turns of the conversation that a page will show. Returns a promise to wait for, because the page
 * would otherwise be rendered twice. Returns null if the turns are already cached.
 */
export function usePreloadTurns(
  pageKey: string | undefined,
  conversationId: string | null | undefined,
): Promise<unknown> | null {
  const cache = useConversationBootstrapCache();
  // biome-ignore lint/correctness/useExhaustiveDependencies: must not load a conversation that the page created
  return useMemo(() => {
    if (!conversationId || cache.get(conversationId)) return null;
    // Starts after the current rendering, because loading updates other components. The page reports errors itself.
    const read = Promise.resolve()
      .then(() => cache.preload(conversationId))
      .catch(() => {});
    return Promise.race([read, wait(MAX_WAIT_MS)]);
  }, [cache, pageKey]);
}
