import { createAnthropic } from '@ai-sdk/anthropic';
import { createOpenAI } from '@ai-sdk/openai';
import { createOpenRouter } from '@openrouter/ai-sdk-provider';
import { type JSONValue, jsonSchema, type LanguageModel, streamText, tool } from 'ai';
import type { AgentModel, ModelOutput, ModelRequest } from './model';
import { type ProviderName, providerUrl } from './providers';

/** A model by the name that its provider gave it. */
interface NamedModel {
  name: string;
  effort?: string;
}

interface ProviderRequest {
  model: LanguageModel;
  options: Record<string, Record<string, JSONValue>>;
}

function providerRequest(
  provider: ProviderName,
  { name, effort }: NamedModel,
  apiKey: string,
): ProviderRequest {
  const baseURL = providerUrl(provider);
  switch (provider) {
    case 'anthropic': {
      const chosen = ['low', 'medium', 'high', 'xhigh', 'max'].includes(effort ?? '');
      return {
        model: createAnthropic({ apiKey, baseURL })(name),
        options: {
          anthropic: {
            cacheControl: { type: 'ephemeral' },
            ...(chosen ? { effort: effort as string } : {}),
          },
        },
      };
    }
    case 'openai':
      return {
        model: createOpenAI({ apiKey, baseURL })(name),
        options: {
          openai: {
            // The conversation is kept here, not with the provider.
            store: false,
            ...(effort && effort !== 'enabled' ? { reasoningEffort: effort } : {}),
          },
        },
      };
    case 'openrouter': {
      const reasoning = effort === 'enabled' ? { enabled: true } : { effort: effort ?? '' };
      return {
        model: createOpenRouter({ apiKey, baseURL })(name),
        options: { openrouter: effort ? { reasoning } : {} },
      };
    }
  }
}

function asObject(input: unknown): Record<string, unknown> {
  return typeof input === 'object' && input !== null ? (input as Record<string, unknown>) : {};
}

/** A model of a provider, asked with the user's own key. */
export function createProviderModel(
  provider: ProviderName,
  named: NamedModel,
  apiKey: string,
): AgentModel {
  const { model, options } = providerRequest(provider, named, apiKey);
  return {
    async *step(request: ModelRequest): AsyncGenerator<ModelOutput> {
      const result = streamText({
        model,
        system: request.instructions,
        messages: request.messages,
        tools: Object.fromEntries(
          request.tools.map(({ name, description, inputSchema }) => [
            name,
            tool({ description, inputSchema: jsonSchema(inputSchema) }),
          ]),
        ),
        providerOptions: options,
        abortSignal: request.signal,
        // Errors arrive in the stream; the default would print them, request and all.
        onError: () => {},
      });
      for await (const part of result.fullStream) {
        if (part.type === 'text-delta') yield { type: 'text', text: part.text };
        else if (part.type === 'error') throw part.error;
        else if (part.type === 'abort') request.signal.throwIfAborted();
        else if (part.type === 'tool-call') {
          const { toolCallId: id, toolName: name, input } = part;
          yield { type: 'tool-call', call: { id, name, input: asObject(input) } };
        }
      }
      const { messages } = await result.response;
      const { inputTokens = 0, outputTokens = 0 } = await result.usage;
      yield {
        type: 'end',
        // Results are the runtime's to add, those of calls with unreadable arguments too.
        messages: messages.filter(({ role }) => role === 'assistant'),
        contextTokens: inputTokens + outputTokens,
      };
    },
  };
}
