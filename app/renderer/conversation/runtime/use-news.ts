import { useEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';

/** Calls `onChange` whenever a value of the same conversation changes. Null stands for a value that isn't known yet. */
export function useNews(
  conversationId: string | undefined,
  value: string | null,
  onChange: () => unknown,
): void {
  const latest = useLatest(onChange);
  const last = useRef({ conversationId, fact: value });
  useEffect(() => {
    const before = last.current;
    last.current = { conversationId, fact: value };
    const isSame = before.conversationId === conversationId;
    if (isSame && before.fact !== null && before.fact !== value) latest()();
  }, [conversationId, value, latest]);
}
