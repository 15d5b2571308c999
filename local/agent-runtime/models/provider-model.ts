import { type AssistantModelMessage, jsonSchema, type ModelMessage, streamText, tool } from 'ai';
import { markMessagesForCaching } from './cache-marks';
import { ContextWindow } from './context-window';
import type { AgentModel, ModelOutput, ModelRequest, RequestedToolCall } from './model';
import { acceptsFiles } from './model-family';
import { ProviderFailure, toProviderFailure } from './provider-failure';
import {
  type NamedModel,
  type PayingAccount,
  type ProviderRequest,
  createProviderRequest,
} from './provider-request';
import type { ProviderName } from './providers';
import { removeTrailingReasoning, removeReasoning } from './remove-reasoning';

// The client would print remarks on each request into the log.
globalThis.AI_SDK_LOG_WARNINGS = false;

/** Thoughts are sealed for the account, the model and the messages before them, any of which may change. */
const REFUSES_THOUGHTS = /encrypted content|thinking|reasoning|signature|bound to a different/i;
/** OpenAI sums up a model's thoughts only for organisations that it has verified. */
const REFUSES_SUMMARIES = /reasoning[ ._]summar/i;
/** Of accounts. What is refused once is refused every time. */
const withoutSummaries = new Set<string>();

/** What the model said, with every call that it began: each will have a result. */
function spokenMessages(
  messages: { role: string }[],
  calls: Map<string, RequestedToolCall>,
): AssistantModelMessage[] {
  const spoken = (messages as ModelMessage[]).flatMap((message) => {
    if (message.role !== 'assistant') return [];
    const { content } = message;
    const parts =
      typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
    // Providers refuse to hear a blank text again, though it was their model that wrote it.
    return parts.filter(
      (part) => part.type !== 'text' || part.text.trim() !== '' || part.providerOptions,
    );
  });
  const told = new Set(spoken.map((part) => part.type === 'tool-call' && part.toolCallId));
  const missing = [...calls.values()].flatMap(({ id: toolCallId, name: toolName, input }) =>
    told.has(toolCallId) ? [] : { type: 'tool-call' as const, toolCallId, toolName, input },
  );
  return removeTrailingReasoning({ role: 'assistant', content: [...spoken, ...missing] });
}

/** A model of a provider, asked on the user's own account. */
export function createProviderModel(
  provider: ProviderName,
  named: NamedModel,
  payer: PayingAccount,
): AgentModel {
  const access = createProviderRequest(provider, named, payer);
  const { model, options, wantsCacheMarks, showsThoughts, maxOutputTokens } = access;
  const account = 'apiKey' in payer ? payer.apiKey() : 'ChatGPT';
  const window = new ContextWindow(provider, named.name);
  if ('apiKey' in payer) void window.requestSize(account);
  let forgetsThoughts = false;
  let asksForSummaries = false;

  const optionsFor = (conversationId: string | undefined): ProviderRequest['options'] => {
    if (provider !== 'openai') return options;
    // Without them the stream is silent for as long as the model thinks.
    asksForSummaries = !withoutSummaries.has(account);
    return {
      openai: {
        ...options.openai,
        ...(conversationId ? { promptCacheKey: conversationId } : {}),
        ...(asksForSummaries ? { reasoningSummary: 'auto' } : {}),
      },
    };
  };

  /** Asks for less from now on; false where that is no answer to the refusal. */
  function adaptTo(sentence: string): boolean {
    if (asksForSummaries && REFUSES_SUMMARIES.test(sentence)) {
      withoutSummaries.add(account);
      return true;
    }
    if (forgetsThoughts || !REFUSES_THOUGHTS.test(sentence)) return false;
    forgetsThoughts = true;
    return true;
  }

  async function* answer(request: ModelRequest): AsyncGenerator<ModelOutput> {
    const { instructions, signal, conversationId } = request;
    const messages = forgetsThoughts ? removeReasoning(request.messages) : request.messages;
    const result = streamText({
      model,
      ...(wantsCacheMarks
        ? markMessagesForCaching(instructions, messages)
        : { system: instructions, messages }),
      tools: Object.fromEntries(
        request.tools.map(({ name, description, inputSchema }) => [
          name,
          tool({
            description,
            inputSchema: jsonSchema(inputSchema),
            // Left to OpenAI, optional arguments may become mandatory.
            ...(provider === 'openai' ? { strict: false } : {}),
          }),
        ]),
      ),
      providerOptions: optionsFor(conversationId),
      ...(maxOutputTokens ? { maxOutputTokens } : {}),
      abortSignal: signal,
      maxRetries: 0,
      // Errors arrive in the stream; the default would print them, request and all.
      onError: () => {},
    });
    const calls = new Map<string, RequestedToolCall>();
    let finish: { finishReason: string; rawFinishReason?: string } | null = null;
    let hasText = false;
    let note = '';
    for await (const part of result.fullStream) {
      switch (part.type) {
        case 'text-delta':
          hasText ||= part.text.trim() !== '';
          yield { type: 'text', text: part.text };
          break;
        case 'reasoning-delta':
          if (!showsThoughts || !part.text) break;
          yield {
            type: 'progress',
            text: note && note !== part.id ? `\n\n${part.text}` : part.text,
          };
          note = part.id;
          break;
        case 'tool-input-start':
          calls.set(part.id, { id: part.id, name: part.toolName, input: {}, unreadable: true });
          break;
        case 'tool-input-delta': {
          const name = calls.get(part.id)?.name ?? '';
          yield { type: 'call-input', id: part.id, name, text: part.delta };
          break;
        }
        case 'tool-call': {
          const { toolCallId: id, toolName: name, input } = part;
          // Arguments that are no JSON arrive as a text.
          const readable = typeof input === 'object' && input !== null;
          calls.set(id, {
            id,
            name,
            ...(readable
              ? { input: input as Record<string, unknown> }
              : { input: {}, unreadable: true }),
          });
          break;
        }
        case 'finish-step':
          finish = part;
          break;
        case 'error':
          throw part.error;
        case 'abort':
          signal.throwIfAborted();
          break;
      }
    }
    const { finishReason, rawFinishReason } = finish ?? {};
    // A reason that the client doesn't know ends an answer, too. Only one of the three gives none of its own
    // when all is well.
    const isWhole = rawFinishReason
      ? finishReason !== 'error' && rawFinishReason !== 'error'
      : provider === 'openai' && finishReason !== undefined && finishReason !== 'other';
    if (!isWhole) throw new ProviderFailure('broken-off');
    if (finishReason === 'content-filter') throw new ProviderFailure('filtered');
    const isCut = finishReason === 'length';
    if (!hasText && calls.size === 0 && !isCut) throw new ProviderFailure('empty');
    for (const call of calls.values()) yield { type: 'call', call };
    const { messages: spoken } = await result.response;
    const { inputTokens = 0, outputTokens = 0 } = await result.usage;
    yield {
      type: 'end',
      messages: spokenMessages(spoken, calls),
      contextTokens: inputTokens + outputTokens,
      ...(isCut ? { cut: 'length' as const } : {}),
    };
  }

  return {
    get window() {
      return window.tokens;
    },
    seesFiles: acceptsFiles(named.name),
    async *step(request: ModelRequest): AsyncGenerator<ModelOutput> {
      for (;;) {
        try {
          yield* answer(request);
          return;
        } catch (error) {
          request.signal.throwIfAborted();
          const failure = toProviderFailure(error);
          const { kind, details } = failure;
          if (details.mostTokens) window.setTokens(details.mostTokens);
          if (kind !== 'refused' || !adaptTo(details.sentence ?? '')) throw failure;
        }
      }
    },
  };
}
