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
 * Sets cache breakpoints at the end of this request and at the end of the previous one, so that the provider finds the
 * part of the conversation that it has already cached.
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
