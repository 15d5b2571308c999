import { useEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';

/**
 * Calls `onChange` when a value of the conversation changes, but not when the value first becomes known, or when the
 * user opens another conversation.
 */
export function useOnChangeWithinConversation(
  conversationId: string | undefined,
  watchedValue: string | null,
  onChange: () => unknown,
): void {
  const latestOnChange = useLatest(onChange);
  const previous = useRef({ conversationId, value: watchedValue });
  useEffect(() => {
    const before = previous.current;
    previous.current = { conversationId, value: watchedValue };
    const isSameConversation = before.conversationId === conversationId;
    const hasChanged = before.value !== null && before.value !== watchedValue;
    if (isSameConversation && hasChanged) latestOnChange()();
  }, [conversationId, watchedValue, latestOnChange]);
}
