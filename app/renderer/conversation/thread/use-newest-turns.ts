import { useMemo } from 'react';
import { wait } from '../../services/cloud/wait';
import { useConversationBootstrapCache } from './bootstrap-cache';

/** As long as one takes a page that still shows the last chat for the click's answer. */
const LONGEST_MS = 150;

/**
 * Reads the newest turns of the conversation that a page opens with: its first drawing can wait for them, so
 * that it isn't drawn once without them and then again. Null when nothing has to be read.
 */
export function useNewestTurns(
  pageKey: string | undefined,
  conversationId: string | null | undefined,
): Promise<unknown> | null {
  const cache = useConversationBootstrapCache();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page that makes its conversation shows it already
  return useMemo(() => {
    if (!conversationId || cache.get(conversationId)) return null;
    // Not now: other screens hear of what is read, and this one is being drawn. Why it failed, the page itself tells.
    const read = Promise.resolve()
      .then(() => cache.preload(conversationId))
      .catch(() => {});
    return Promise.race([read, wait(LONGEST_MS)]);
  }, [cache, pageKey]);
}
