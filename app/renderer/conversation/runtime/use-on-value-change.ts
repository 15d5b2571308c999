import { useEffect, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';

/**
 * Calls `onChange` when a value of the conversation changes, but not when the value first becomes known, or when the
 * user opens another conversation.
 */
export function useOnConversationValueChange(
  conversationId: string | undefined,
  conversationValue: string | null,
  onChange: () => unknown,
): void {
  const latestOnChange = useLatest(onChange);
  const previous = useRef({ conversationId, value: conversationValue });
  useEffect(() => {
    const before = previous.current;
    previous.current = { conversationId, value: conversationValue };
    const isSameConversation = before.conversationId === conversationId;
    const hasChanged = before.value !== null && before.value !== conversationValue;
    if (isSameConversation && hasChanged) latestOnChange()();
  }, [conversationId, conversationValue, latestOnChange]);
}
