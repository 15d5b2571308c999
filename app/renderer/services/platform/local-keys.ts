import { createFence } from '../../../../base/common/fence';
import type {
  ApiKeys,
  KeyValidation,
  ProviderValidation,
} from '../../../shared/channels/credentials';
import { authSession } from '../session/auth-session';
import { getCredentialsApi } from './main-process';

/** The API keys in the order in which they are validated. */
const API_KEYS = [
  { provider: 'anthropic', field: 'anthropic_api_key', label: 'Anthropic' },
  { provider: 'openai', field: 'openai_api_key', label: 'OpenAI' },
  { provider: 'google', field: 'google_api_key', label: 'Google Gemini' },
] as const;

type Validations = Readonly<Record<string, ProviderValidation | undefined>>;

const NO_KEY_STORE = 'API keys can only be saved in the desktop application.';

async function validateProvider(
  provider: string,
  { apiKey, useSaved = apiKey === undefined }: { useSaved?: boolean; apiKey?: string } = {},
): Promise<ProviderValidation> {
  const validate = getCredentialsApi()?.validateProvider;
  if (!validate) {
    throw new Error(
      'Local provider validation is unavailable until the local validation RPC is available.',
    );
  }
  const request = { provider, useSaved, ...(apiKey !== undefined && { apiKey }) };
  return validate(request);
}

/**
 * Returns the details that are stored together with a valid key. Throws an error with the reason if the key isn't
 * valid.
 */
function requireValidKey(label: string, validation: ProviderValidation): KeyValidation {
  if (validation.is_valid !== true) {
    const reason = validation.message || 'Key did not validate.';
    throw new Error(reason.startsWith(label) ? reason : `${label}: ${reason}`);
  }
  return {
    redacted_label: validation.redacted_label,
    validation_status: validation.status,
    last_validated_at: validation.checked_at,
  };
}

/** Validates all keys that aren't empty, and stores them only if all of them are valid. */
async function saveApiKeys(keys: ApiKeys, knownValidations: Validations = {}): Promise<void> {
  const save = getCredentialsApi()?.saveApiKeys;
  if (!save) throw new Error(NO_KEY_STORE);
  const isSameAccount = createFence(() => authSession.getState().user?.id);
  const validations: Record<string, KeyValidation> = {};
  for (const { provider, field, label } of API_KEYS) {
    const apiKey = keys[field]?.trim();
    if (!apiKey) continue;
    const validation = knownValidations[provider] ?? (await validateProvider(provider, { apiKey }));
    validations[provider] = requireValidKey(label, validation);
  }
  if (!isSameAccount()) {
    throw new Error('The signed-in account changed, so your API keys were not saved. Try again.');
  }
  await save(keys, validations);
}

/** Manages the user's API keys for model providers. They are stored on this computer only. */
export const localKeys = {
  validateProvider,
  saveApiKeys,

  async deleteApiKey(provider: string): Promise<void> {
    const remove = getCredentialsApi()?.deleteApiKey;
    if (!remove) throw new Error(NO_KEY_STORE);
    await remove(provider);
  },
};
