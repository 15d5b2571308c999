import { useMemo } from 'react';
import { wait } from '../../services/cloud/wait';
import { useConversationBootstrapCache } from './bootstrap-cache';

/** The longest time for which the previous chat stays visible after a click. */
const MAX_WAIT_MS = 150;

/** Loads the newest turns of a conversation before its page is rendered. Returns null if they are already cached. */
export function usePreloadTurns(
  pageKey: string | undefined,
  conversationId: string | null | undefined,
): Promise<unknown> | null {
  const cache = useConversationBootstrapCache();
  // biome-ignore lint/correctness/useExhaustiveDependencies: must not load a conversation that the page created
  return useMemo(() => {
    if (!conversationId || cache.get(conversationId)) return null;
    // Starts loading after this render, because React forbids updating other components during a render.
    const read = Promise.resolve()
      .then(() => cache.preload(conversationId))
      .catch(() => {});
    return Promise.race([read, wait(MAX_WAIT_MS)]);
  }, [cache, pageKey]);
}
