import { useEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';

/** Hears each time that a fact of one conversation changes; null for one that isn't known yet. */
export function useNews(
  conversationId: string | undefined,
  fact: string | null,
  onNews: () => unknown,
): void {
  const latest = useLatest(onNews);
  const last = useRef({ conversationId, fact });
  useEffect(() => {
    const before = last.current;
    last.current = { conversationId, fact };
    const isSame = before.conversationId === conversationId;
    if (isSame && before.fact !== null && before.fact !== fact) latest()();
  }, [conversationId, fact, latest]);
}
