import type { ModelMessage, SystemModelMessage } from 'ai';

/**
 * The option that marks a message for the provider's cache. Anthropic supports it, and so do services that forward
 * requests to Anthropic's models. Cached messages are kept for an hour, because the user may pause between prompts.
 */
const MARK = { anthropic: { cacheControl: { type: 'ephemeral', ttl: '1h' } } };

function addMark(message: ModelMessage): ModelMessage {
  const { content } = message;
  const last = content.at(-1);
  if (typeof content === 'string' || typeof last !== 'object') {
    return { ...message, providerOptions: MARK };
  }
  return {
    ...message,
    content: [...content.slice(0, -1), { ...last, providerOptions: MARK }],
  } as ModelMessage;
}

/**
 * Marks the last two messages that don't come from the model, so that the provider caches the conversation up to there.
 * The next request then costs less. The earlier mark lets the provider find the part that it cached for the previous
 * request.
 */
export function markMessagesForCaching(
  instructions: string,
  messages: readonly ModelMessage[],
): { system: SystemModelMessage; messages: ModelMessage[] } {
  const ends = messages
    .flatMap(({ role }, index) => (role === 'assistant' ? [] : [index]))
    .slice(-2);
  return {
    system: { role: 'system', content: instructions, providerOptions: MARK },
    messages: messages.map((message, index) => (ends.includes(index) ? addMark(message) : message)),
  };
}
