import { useMemo } from 'react';
import { wait } from '../../services/cloud/wait';
import { useConversationBootstrapCache } from './bootstrap-cache';

/** For this long, the last chat may stay visible after a click without seeming slow. */
const MAX_WAIT_MS = 150;

/**
 * Loads the newest turns of the conversation that a page opens with. The page waits for the returned promise, so that
 * it isn't rendered first without the turns and then again. Returns null if the turns are already in the cache.
 */
export function useNewestTurns(
  pageKey: string | undefined,
  conversationId: string | null | undefined,
): Promise<unknown> | null {
  const cache = useConversationBootstrapCache();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page that makes its conversation shows it already
  return useMemo(() => {
    if (!conversationId || cache.get(conversationId)) return null;
    // Starts after this rendering, because loading updates other components. The page itself reports errors.
    const read = Promise.resolve()
      .then(() => cache.preload(conversationId))
      .catch(() => {});
    return Promise.race([read, wait(MAX_WAIT_MS)]);
  }, [cache, pageKey]);
}
