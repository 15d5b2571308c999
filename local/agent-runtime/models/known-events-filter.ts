import type { ProviderName } from './providers';

type Event = Record<string, unknown>;

const ANTHROPIC_EVENTS =
  /^(message_(start|delta|stop)|content_block_(start|delta|stop)|ping|error)$/;
/** Matches the types of content blocks that an answer can contain and that the client library supports. */
const ANTHROPIC_BLOCKS = /^(text|thinking|redacted_thinking|tool_use)$/;
const ANTHROPIC_DELTAS = /^(text|thinking|signature|input_json)_delta$/;

const typeOf = (value: unknown): string => String((value as Event | undefined)?.type);

function anthropicEvents(): (event: Event) => boolean {
  const unknownBlocks = new Set<unknown>();
  return ({ type, index, content_block, delta }) => {
    if (!ANTHROPIC_EVENTS.test(String(type))) return false;
    if (type === 'content_block_start' && !ANTHROPIC_BLOCKS.test(typeOf(content_block))) {
      unknownBlocks.add(index);
    }
    const isUnknownDelta = type === 'content_block_delta' && !ANTHROPIC_DELTAS.test(typeOf(delta));
    const isInUnknownBlock = index !== undefined && unknownBlocks.has(index);
    return !isUnknownDelta && !isInUnknownBlock;
  };
}

const EVENT_FILTERS: Record<ProviderName, () => (event: Event) => boolean> = {
  anthropic: anthropicEvents,
  openai: () => () => true,
  openrouter: () => (event) => 'choices' in event || 'error' in event,
};

function readEvent(text: string): Event | null {
  const data = text.split(/\r?\n/).flatMap((line) => /^data: ?(.*)$/s.exec(line)?.[1] ?? []);
  try {
    const event: unknown = JSON.parse(data.join('\n'));
    return typeof event === 'object' ? (event as Event) : null;
  } catch {
    return null;
  }
}

/**
 * Removes events that the provider's client library doesn't know. Otherwise, the library would discard the whole
 * answer, for which the user still has to pay.
 */
export function createStreamThatDropsUnknownEvents(
  provider: ProviderName,
): TransformStream<string, string> {
  const isKnown = EVENT_FILTERS[provider]();
  let incompleteEvent = '';
  return new TransformStream({
    transform(chunk, controller) {
      const text = incompleteEvent + chunk;
      // Matches all complete events. Each event ends with an empty line.
      const completeEvents = /^.*\n\r?\n/s.exec(text)?.[0] ?? '';
      incompleteEvent = text.slice(completeEvents.length);
      const knownEvents = completeEvents.split(/(?<=\n\r?\n)/).filter((eventText) => {
        const event = readEvent(eventText);
        return !event || isKnown(event);
      });
      if (knownEvents.length > 0) controller.enqueue(knownEvents.join(''));
    },
    flush: (controller) => controller.enqueue(incompleteEvent),
  });
}
