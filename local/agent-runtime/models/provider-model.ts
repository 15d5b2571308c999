import { createAnthropic } from '@ai-sdk/anthropic';
import { createOpenAI } from '@ai-sdk/openai';
import { createOpenRouter } from '@openrouter/ai-sdk-provider';
import {
  type AssistantModelMessage,
  type JSONValue,
  jsonSchema,
  type LanguageModel,
  type ModelMessage,
  streamText,
  tool,
} from 'ai';
import { withCacheMarks } from './cache-marks';
import type { ChatGptConnection } from './chatgpt-connection';
import { ContextWindow } from './context-window';
import type { AgentModel, ModelOutput, ModelRequest, RequestedToolCall } from './model';
import { watchedFetch } from './provider-connection';
import { ProviderFailure, readFailure } from './provider-failure';
import { type ProviderName, providerUrl } from './providers';

// The client would print remarks on each request into the log.
globalThis.AI_SDK_LOG_WARNINGS = false;

/** A model by the name that its provider gave it. */
interface NamedModel {
  name: string;
  effort?: string;
}

/** The user's key for the provider, or the ChatGPT account, which pays for OpenAI's models alone. */
export type Payer = { apiKey: string } | { chatGpt: ChatGptConnection };

type ProviderOptions = Record<string, Record<string, JSONValue>>;

interface ProviderRequest {
  model: LanguageModel;
  options: ProviderOptions;
  /** Whether it keeps what it has read only where the request says so. */
  wantsCacheMarks: boolean;
  /** For a provider that wants to be told; of models that it does not know, the client asks for little. */
  maxOutputTokens?: number;
}

/** Two of them send signs of life while a model thinks; the third is silent meanwhile. */
const LONGEST_SILENCE_MS = { anthropic: 120_000, openrouter: 120_000, openai: 290_000 };

/**
 * These models tell of their progress apart from their answers, and refuse thoughts that they had before
 * instructions, tools or earlier messages changed.
 */
const TELLS_PROGRESS = /claude-(opus|sonnet)-5-5|claude-fable-5-[12]/;

function providerRequest(
  provider: ProviderName,
  { name, effort }: NamedModel,
  payer: Payer,
): ProviderRequest {
  const silence = Number(process.env.VOSTREL_PROVIDER_SILENCE_MS) || LONGEST_SILENCE_MS[provider];
  const send = watchedFetch(silence);
  const access =
    'apiKey' in payer
      ? { apiKey: payer.apiKey, baseURL: providerUrl(provider), fetch: send }
      : { apiKey: 'none', baseURL: payer.chatGpt.url, fetch: payer.chatGpt.through(send) };
  switch (provider) {
    case 'anthropic': {
      const chosen = ['low', 'medium', 'high', 'xhigh', 'max'].includes(effort ?? '');
      const thinking = {
        type: 'adaptive',
        display: 'updates',
        blockBinding: { prefixMismatchBehavior: 'drop_block' },
      };
      return {
        model: createAnthropic(access)(name),
        options: {
          anthropic: {
            ...(chosen ? { effort: effort as string } : {}),
            ...(TELLS_PROGRESS.test(name) ? { thinking } : {}),
          },
        },
        wantsCacheMarks: true,
        maxOutputTokens: 64_000,
      };
    }
    case 'openai':
      return {
        model: createOpenAI(access)(name),
        options: {
          openai: {
            // The conversation is kept here, not with the provider.
            store: false,
            ...(effort && effort !== 'enabled' ? { reasoningEffort: effort } : {}),
          },
        },
        wantsCacheMarks: false,
      };
    case 'openrouter': {
      const reasoning = effort === 'enabled' ? { enabled: true } : { effort: effort ?? '' };
      return {
        model: createOpenRouter(access)(name),
        options: { openrouter: effort ? { reasoning } : {} },
        wantsCacheMarks: /^(anthropic|google)\//.test(name),
      };
    }
  }
}

/** Thoughts are sealed for the account, the model and the messages before them, any of which may change. */
const REFUSES_THOUGHTS = /encrypted content|thinking|reasoning|signature|bound to a different/i;

function withoutThoughts(messages: ModelMessage[]): ModelMessage[] {
  return messages.flatMap((message) => {
    if (message.role !== 'assistant' || typeof message.content === 'string') return message;
    const content = message.content.filter(({ type }) => type !== 'reasoning');
    return content.length > 0 ? { ...message, content } : [];
  });
}

/** What the model said, with every call that it began: each will have a result. */
function spokenMessages(
  messages: { role: string }[],
  calls: Map<string, RequestedToolCall>,
): AssistantModelMessage[] {
  const spoken = (messages as ModelMessage[]).flatMap((message): AssistantModelMessage[] => {
    if (message.role !== 'assistant') return [];
    if (typeof message.content === 'string') return [message];
    // Providers refuse to hear a blank text again, though it was their model that wrote it.
    const content = message.content.filter(
      (part) => part.type !== 'text' || part.text.trim() !== '' || part.providerOptions,
    );
    return content.length > 0 ? [{ ...message, content }] : [];
  });
  const told = new Set(
    spoken.flatMap(({ content }) =>
      typeof content === 'string'
        ? []
        : content.flatMap((part) => (part.type === 'tool-call' ? part.toolCallId : [])),
    ),
  );
  const missing = [...calls.values()].filter(({ id }) => !told.has(id));
  if (missing.length === 0) return spoken;
  const parts = missing.map(({ id, name, input }) => ({
    type: 'tool-call' as const,
    toolCallId: id,
    toolName: name,
    input,
  }));
  return [...spoken, { role: 'assistant', content: parts }];
}

/** A model of a provider, asked on the user's own account. */
export function createProviderModel(
  provider: ProviderName,
  named: NamedModel,
  payer: Payer,
): AgentModel {
  const access = providerRequest(provider, named, payer);
  const { model, options, wantsCacheMarks, maxOutputTokens } = access;
  const tellsProgress = TELLS_PROGRESS.test(named.name);
  const window = new ContextWindow(provider, named.name);
  if ('apiKey' in payer) void window.ask(payer.apiKey);
  let forgetsThoughts = false;

  async function* answer(request: ModelRequest): AsyncGenerator<ModelOutput> {
    const { instructions, signal, conversationId } = request;
    const messages = forgetsThoughts ? withoutThoughts(request.messages) : request.messages;
    const result = streamText({
      model,
      ...(wantsCacheMarks
        ? withCacheMarks(instructions, messages)
        : { system: instructions, messages }),
      tools: Object.fromEntries(
        request.tools.map(({ name, description, inputSchema }) => [
          name,
          tool({ description, inputSchema: jsonSchema(inputSchema) }),
        ]),
      ),
      providerOptions:
        provider === 'openai' && conversationId
          ? { openai: { ...options.openai, promptCacheKey: conversationId } }
          : options,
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
          if (!tellsProgress || !part.text) break;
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
    // Only one of the three gives no reason of its own when all is well.
    const isWhole =
      finish !== null &&
      !['other', 'error'].includes(finish.finishReason) &&
      (provider === 'openai' || finish.rawFinishReason !== undefined);
    if (!isWhole) throw new ProviderFailure('broken-off');
    const cut = { length: 'length', 'content-filter': 'filtered' } as const;
    const reason = cut[finish?.finishReason as keyof typeof cut];
    if (!hasText && calls.size === 0 && !reason) throw new ProviderFailure('empty');
    for (const call of calls.values()) yield { type: 'call', call };
    const { messages: spoken } = await result.response;
    const { inputTokens = 0, outputTokens = 0 } = await result.usage;
    yield {
      type: 'end',
      messages: spokenMessages(spoken, calls),
      contextTokens: inputTokens + outputTokens,
      ...(reason ? { cut: reason } : {}),
    };
  }

  return {
    get window() {
      return window.tokens;
    },
    async *step(request: ModelRequest): AsyncGenerator<ModelOutput> {
      try {
        yield* answer(request);
      } catch (error) {
        request.signal.throwIfAborted();
        const failure = readFailure(error);
        const { kind, details } = failure;
        if (details.mostTokens) window.learn(details.mostTokens);
        const refusesThoughts = kind === 'refused' && REFUSES_THOUGHTS.test(details.sentence ?? '');
        if (!refusesThoughts || forgetsThoughts) throw failure;
        forgetsThoughts = true;
        yield* answer(request);
      }
    },
  };
}
