import { createAnthropic } from '@ai-sdk/anthropic';
import { createOpenAI } from '@ai-sdk/openai';
import { createOpenRouter } from '@openrouter/ai-sdk-provider';
import type { JSONValue, LanguageModel } from 'ai';
import type { ChatGptConnection } from './chatgpt-connection';
import { doesModelSendSeparateProgressMessages } from './model-family';
import { getModelApiUrl, type ProviderName } from './providers';
import { createStreamingFetch } from './streaming-fetch';

/** A model, identified by the name that its provider uses. */
export interface NamedModel {
  name: string;
  effort?: string;
}

/**
 * The account that pays for requests: the provider account to which the user's API key belongs or, only for OpenAI's
 * models, a ChatGPT account.
 */
export type PayingAccount = { apiKey: () => string } | { chatGpt: ChatGptConnection };

export interface ProviderRequestSettings {
  model: LanguageModel;
  options: Record<string, Record<string, JSONValue>>;
  /** Whether the provider caches only messages that the request marks for caching. */
  wantsCacheMarks: boolean;
  /** Whether the model's reasoning text is meant to be displayed to the user. */
  showsThoughts: boolean;
  /**
   * The maximum length of an answer, for providers that require one. For unknown models, the client library would
   * choose a low value.
   */
  maxOutputTokens?: number;
}

/**
 * How long a provider may send nothing before the request fails. Anthropic and OpenRouter also send events while a
 * model is reasoning, but OpenAI may not.
 */
const LONGEST_SILENCE_MS = { anthropic: 120_000, openrouter: 120_000, openai: 290_000 };

/** Creates the provider's client, and the options for requests to a model. */
export function createProviderRequestSettings(
  provider: ProviderName,
  { name, effort }: NamedModel,
  payer: PayingAccount,
): ProviderRequestSettings {
  const silence = Number(process.env.VOSTREL_PROVIDER_SILENCE_MS) || LONGEST_SILENCE_MS[provider];
  const send = createStreamingFetch(provider, silence);
  const access =
    'apiKey' in payer
      ? {
          // The client library reads this property for each request, so it always gets the current key.
          get apiKey() {
            return payer.apiKey();
          },
          baseURL: getModelApiUrl(provider),
          fetch: send,
        }
      : { apiKey: 'none', baseURL: payer.chatGpt.url, fetch: payer.chatGpt.through(send) };
  switch (provider) {
    case 'anthropic': {
      const isKnownEffort = ['low', 'medium', 'high', 'xhigh', 'max'].includes(effort ?? '');
      const thinking = {
        type: 'adaptive',
        display: 'updates',
        // Makes the provider ignore the reasoning in earlier messages if the instructions, the tools or earlier
        // messages have changed. Otherwise, the provider would refuse the request.
        blockBinding: { prefixMismatchBehavior: 'drop_block' },
      };
      return {
        model: createAnthropic(access)(name),
        options: {
          anthropic: {
            ...(isKnownEffort ? { effort: effort as string } : {}),
            ...(doesModelSendSeparateProgressMessages(name) ? { thinking } : {}),
          },
        },
        wantsCacheMarks: true,
        showsThoughts: doesModelSendSeparateProgressMessages(name),
        maxOutputTokens: 64_000,
      };
    }
    case 'openai':
      return {
        model: createOpenAI(access)(name),
        options: {
          openai: {
            // Turns off storage by OpenAI, because the conversation is stored on this computer.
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
