import { createAnthropic } from '@ai-sdk/anthropic';
import { createOpenAI } from '@ai-sdk/openai';
import { createOpenRouter } from '@openrouter/ai-sdk-provider';
import type { JSONValue, LanguageModel } from 'ai';
import type { ChatGptConnection } from './chatgpt-connection';
import { sendsProgressMessages } from './model-family';
import { createStreamingFetch } from './streaming-fetch';
import { type ProviderName, getProviderUrl } from './providers';

/** A model by the name that its provider gave it. */
export interface NamedModel {
  name: string;
  effort?: string;
}

/**
 * The user's key for the provider as it is now, or the ChatGPT account, which pays for OpenAI's models alone.
 */
export type PayingAccount = { apiKey: () => string } | { chatGpt: ChatGptConnection };

export interface ProviderRequest {
  model: LanguageModel;
  options: Record<string, Record<string, JSONValue>>;
  /** Whether the messages say what the provider is to keep of what it has read. */
  wantsCacheMarks: boolean;
  /** Whether its thoughts are written for the user to read. */
  showsThoughts: boolean;
  /** For a provider that wants to be told; of models that it does not know, the client asks for little. */
  maxOutputTokens?: number;
}

/** Two of them send signs of life while a model thinks; the third may be silent meanwhile. */
const LONGEST_SILENCE_MS = { anthropic: 120_000, openrouter: 120_000, openai: 290_000 };

/** How a model is asked. */
export function createProviderRequest(
  provider: ProviderName,
  { name, effort }: NamedModel,
  payer: PayingAccount,
): ProviderRequest {
  const silence = Number(process.env.VOSTREL_PROVIDER_SILENCE_MS) || LONGEST_SILENCE_MS[provider];
  const send = createStreamingFetch(provider, silence);
  const access =
    'apiKey' in payer
      ? {
          // Read anew for each request.
          get apiKey() {
            return payer.apiKey();
          },
          baseURL: getProviderUrl(provider),
          fetch: send,
        }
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
            ...(sendsProgressMessages(name) ? { thinking } : {}),
          },
        },
        wantsCacheMarks: true,
        showsThoughts: sendsProgressMessages(name),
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
        showsThoughts: true,
      };
    case 'openrouter': {
      const reasoning = effort === 'enabled' ? { enabled: true } : { effort: effort ?? '' };
      const isClaude = name.startsWith('anthropic/');
      return {
        model: createOpenRouter(access)(
          name,
          isClaude ? { cache_control: { type: 'ephemeral', ttl: '1h' } } : {},
        ),
        options: { openrouter: effort ? { reasoning } : {} },
        wantsCacheMarks: name.startsWith('google/'),
        showsThoughts: false,
      };
    }
  }
}
