/** The model providers that this runtime supports, with their addresses. */
export const PROVIDERS = {
  anthropic: {
    label: 'Anthropic',
    url: 'https://api.anthropic.com/v1',
    urlSetting: 'VOSTREL_ANTHROPIC_URL',
  },
  openai: {
    label: 'OpenAI',
    url: 'https://api.openai.com/v1',
    urlSetting: 'VOSTREL_OPENAI_URL',
  },
  openrouter: {
    label: 'OpenRouter',
    url: 'https://openrouter.ai/api/v1',
    urlSetting: 'VOSTREL_OPENROUTER_URL',
  },
} as const;

/**
 * This union follows the keys of `PROVIDERS`, so a provider added there also has to be handled
 * wherever code switches on the name.
 */
export type ProviderName = keyof typeof PROVIDERS;

export function isProviderName(name: string): name is ProviderName {
  // `Object.hasOwn` rejects inherited names such as "toString", which the `in` operator would
  // accept.
  return Object.hasOwn(PROVIDERS, name);
}

export function getModelApiUrl(provider: ProviderName, environment = process.env): string {
  // `||` makes an empty variable count as unset.
  return environment[PROVIDERS[provider].urlSetting] || PROVIDERS[provider].url;
}
