import { type AssistantModelMessage, jsonSchema, type ModelMessage, streamText, tool } from 'ai';
import { markMessagesForCaching } from './cache-marks';
import { ContextWindow } from './context-window';
import type { AgentModel, ModelOutput, ModelRequest, RequestedToolCall } from './model';
import { acceptsPicturesAndDocuments } from './model-family';
import { ProviderFailure, toProviderFailure } from './provider-failure';
import {
  createProviderRequestSettings,
  type NamedModel,
  type PayingAccount,
  type ProviderRequestSettings,
} from './provider-request';
import type { ProviderName } from './providers';
import { removeReasoning, removeTrailingReasoning } from './remove-reasoning';

// Prevents the client library from logging warnings about each request.
globalThis.AI_SDK_LOG_WARNINGS = false;

/**
 * Matches errors about the model's reasoning in earlier messages. Providers refuse this reasoning if the account, the
 * model or earlier messages have changed.
 */
const REASONING_REFUSAL = /encrypted content|thinking|reasoning|signature|bound to a different/i;
/** Matches errors about reasoning summaries, which OpenAI offers only to organizations that it has verified. */
const SUMMARY_REFUSAL = /reasoning[ ._]summar/i;
/** The accounts for which no reasoning summaries are requested, because OpenAI would refuse each such request. */
const accountsWithoutSummaries = new Set<string>();

/**
 * Returns the model's messages, including tool calls that were cut off. These calls must stay in the conversation,
 * because the next request contains their results.
 */
function getAssistantMessages(
  messages: { role: string }[],
  calls: Map<string, RequestedToolCall>,
): AssistantModelMessage[] {
  const parts = (messages as ModelMessage[]).flatMap((message) => {
    if (message.role !== 'assistant') return [];
    const { content } = message;
    return typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
  });
  // Leaves out blank texts, because providers refuse messages that contain blank texts, even if their own model wrote
  // the message. Keeps blank texts with `providerOptions`, because these options contain data that the provider expects
  // in the next request.
  const partsWithContent = parts.filter(
    (part) => part.type !== 'text' || part.text.trim() !== '' || part.providerOptions,
  );
  const completeCallIds = new Set(
    parts.map((part) => (part.type === 'tool-call' ? part.toolCallId : null)),
  );
  const cutCalls = [...calls.values()]
    .filter(({ id }) => !completeCallIds.has(id))
    .map(({ id, name, input }) => ({
      type: 'tool-call' as const,
      toolCallId: id,
      toolName: name,
      input,
    }));
  return removeTrailingReasoning({
    role: 'assistant',
    content: [...partsWithContent, ...cutCalls],
  });
}

/** Creates a model of a provider. Its requests are paid for by the user's own account. */
export function createProviderModel(
  provider: ProviderName,
  namedModel: NamedModel,
  payer: PayingAccount,
): AgentModel {
  const access = createProviderRequestSettings(provider, namedModel, payer);
  const { model, options, wantsCacheMarks, showsThoughts, maxOutputTokens } = access;
  const account = 'apiKey' in payer ? payer.apiKey() : 'ChatGPT';
  const window = new ContextWindow(provider, namedModel.name);
  if ('apiKey' in payer) void window.requestSize(account);
  let forgetsThoughts = false;
  let asksForSummaries = false;

  const optionsFor = (conversationId: string | undefined): ProviderRequestSettings['options'] => {
    if (provider !== 'openai') return options;
    // Asks for summaries of the model's reasoning. Without them, nothing would arrive in the stream while the model is
    // reasoning.
    asksForSummaries = !accountsWithoutSummaries.has(account);
    return {
      openai: {
        ...options.openai,
        ...(conversationId ? { promptCacheKey: conversationId } : {}),
        ...(asksForSummaries ? { reasoningSummary: 'auto' } : {}),
      },
    };
  };

  /**
   * Changes the settings for later requests, so that the provider doesn't return the same error again. Returns false if
   * no setting can prevent the error.
   */
  function adaptTo(sentence: string): boolean {
    if (asksForSummaries && SUMMARY_REFUSAL.test(sentence)) {
      accountsWithoutSummaries.add(account);
      return true;
    }
    if (forgetsThoughts || !REASONING_REFUSAL.test(sentence)) return false;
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
            // Without `strict: false`, OpenAI may treat optional arguments as required.
            ...(provider === 'openai' ? { strict: false } : {}),
          }),
        ]),
      ),
      providerOptions: optionsFor(conversationId),
      ...(maxOutputTokens ? { maxOutputTokens } : {}),
      abortSignal: signal,
      maxRetries: 0,
      // Prevents the AI SDK from logging errors, because its log entries would contain the whole request.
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
          // Arguments that aren't valid JSON arrive as a string.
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
    // An answer without a finish reason is incomplete, except for OpenAI, which sometimes sends complete answers
    // without one.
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
      messages: getAssistantMessages(spoken, calls),
      contextTokens: inputTokens + outputTokens,
      ...(isCut ? { cut: 'length' as const } : {}),
    };
  }

  return {
    get window() {
      return window.tokens;
    },
    seesFiles: acceptsPicturesAndDocuments(namedModel.name),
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
