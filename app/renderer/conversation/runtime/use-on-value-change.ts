import { useEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';

/**
 * Calls `onChange` when the value changes. Ignores the first known value, and changes caused by opening another
 * conversation.
 */
export function useOnValueChange(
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
