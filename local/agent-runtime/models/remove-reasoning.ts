import type { AssistantModelMessage, ModelMessage } from 'ai';

export function removeReasoning(messages: readonly ModelMessage[]): ModelMessage[] {
  return messages.flatMap((message) => {
    if (message.role !== 'assistant' || typeof message.content === 'string') return message;
    const content = message.content.filter(({ type }) => type !== 'reasoning');
    return content.length > 0 ? [{ ...message, content }] : [];
  });
}

/**
 * Removes reasoning at the end of a message, which remains if the model was cut off. Providers refuse every later
 * request that contains it. Returns an empty list if nothing else is left of the message.
 */
export function removeTrailingReasoning(message: AssistantModelMessage): AssistantModelMessage[] {
  const { content } = message;
  if (typeof content === 'string') return [message];
  const end = content.findLastIndex(({ type }) => type !== 'reasoning') + 1;
  return end > 0 ? [{ ...message, content: content.slice(0, end) }] : [];
}
