import type { ValidationStatus } from '../../../shared/channels/credentials';
import type { ProviderConfiguration } from '../../services/cloud/credentials/provider-configuration';

/** The providers for which the user can save an API key, in the order of their rows. */
export const keyFields = {
  anthropic: {
    label: 'Anthropic',
    request: 'anthropic_api_key',
    placeholder: 'sk-ant-...',
    description: 'Used for Claude models.',
    docs: 'https://platform.claude.com/docs/en/api/errors',
  },
  openai: {
    label: 'OpenAI',
    request: 'openai_api_key',
    placeholder: 'sk-...',
    description: 'Used for OpenAI models.',
    docs: 'https://platform.openai.com/docs/guides/error-codes',
  },
} as const;

export type KeyProvider = keyof typeof keyFields;

/** Returns null for OpenRouter keys, which also begin with `sk-`, so that they aren't sent to OpenAI. */
export const guessApiKeyProvider = (key: string): KeyProvider | null => {
  const text = key.trim();
  if (text.startsWith('sk-or-')) return null;
  return text.startsWith('sk-ant-') ? 'anthropic' : 'openai';
};

export interface ApiKeysState {
  drafts: Record<KeyProvider, string>;
  /** For each provider, whether the unsaved key is visible in its field. */
  shown: Record<KeyProvider, boolean>;
  /** The key that is currently being saved or removed. */
  busy: { provider: KeyProvider; operation: 'save' | 'remove' } | null;
  error: { provider: KeyProvider; message: string } | null;
}

export interface ApiKeyRowView {
  /** The result of checking the saved key, or null if no key is saved. */
  saved: ValidationStatus | null;
  placeholder: string;
  error: string | null;
  action: { operation: 'save' | 'remove'; name: string; isDisabled: boolean; isRunning: boolean };
}

/** Removes the provider's name from an error message, because the row already shows it. */
const withoutLabel = (message: string, label: string) =>
  message.startsWith(`${label}: `) ? message.slice(label.length + 2) : message;

/** Returns the content of the field for a provider's API key, and the action of its button. */
export function createApiKeyRowView(
  provider: KeyProvider,
  { drafts, busy, error }: ApiKeysState,
  providerConfiguration: Pick<ProviderConfiguration, 'providers'> | null,
): ApiKeyRowView {
  const { label, placeholder } = keyFields[provider];
  const entry = providerConfiguration?.providers.find((known) => known.provider === provider);
  const saved = entry?.configured ? (entry.validation_status ?? 'unverified') : null;
  const hasDraft = drafts[provider].trim() !== '';
  const operation = saved && !hasDraft ? 'remove' : 'save';
  let verb = saved ? 'Save replacement' : 'Save';
  if (operation === 'remove') verb = 'Remove';
  return {
    saved,
    placeholder: saved ? '••••••••  (leave blank to keep existing)' : placeholder,
    error: error?.provider === provider ? withoutLabel(error.message, label) : null,
    action: {
      operation,
      name: `${verb} ${label} API key`,
      isDisabled: busy !== null || (operation === 'save' && !hasDraft),
      isRunning: busy?.provider === provider,
    },
  };
}
