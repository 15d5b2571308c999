import type { ModelMessage, SystemModelMessage } from 'ai';

/**
 * Understood by the provider itself and by those who hand its models on. All last an hour: nobody knows
 * after which request the user pauses, and a longer mark may not follow a shorter one.
 */
const MARK = { anthropic: { cacheControl: { type: 'ephemeral', ttl: '1h' } } };

function marked(message: ModelMessage): ModelMessage {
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
 * Marks where requests end: what comes before a mark is kept for the next request, and paid for once.
 * The mark of the request before is repeated, since a provider does not look far back for it.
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
    messages: messages.map((message, index) => (ends.includes(index) ? marked(message) : message)),
  };
}
