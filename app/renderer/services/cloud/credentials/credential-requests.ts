import { createFence } from '../../../../../base/common/fence';
import type {
  ApiKeys,
  KeyValidation,
  ProviderValidation,
} from '../../../../shared/channels/credentials';
import { authSession } from '../../session/auth-session';
import { read, withStatus } from '../request';
import { getManagedInferenceCredits } from './credits';
import type { ProviderAvailability } from './model-selection';
import {
  type CredentialReadiness,
  type ProviderConfiguration,
  providerAvailabilityFromConfig,
} from './provider-configuration';

/** In the order in which they are checked. */
const API_KEYS = [
  { provider: 'anthropic', field: 'anthropic_api_key', label: 'Anthropic' },
  { provider: 'openai', field: 'openai_api_key', label: 'OpenAI' },
  { provider: 'google', field: 'google_api_key', label: 'Google Gemini' },
] as const;

type Validations = Readonly<Record<string, ProviderValidation | undefined>>;

const NO_KEY_STORE = 'Local provider-key storage is only available in the desktop application.';

const bridge = () => window.DesktopBridge?.credentials;

/** Lets the main process look for sign-ins on this computer; what it finds goes along by itself. */
async function refreshMachineDetection(): Promise<void> {
  await bridge()
    ?.detectMachine?.(false)
    .catch(() => {});
}

async function readConfiguration<Answer>(
  name: 'providers' | 'readiness',
  failure: string,
): Promise<Answer> {
  await refreshMachineDetection();
  return read(`/config/credentials/${name}`, withStatus(failure));
}

async function getProviders(): Promise<ProviderAvailability> {
  return providerAvailabilityFromConfig(
    await readConfiguration('providers', 'Failed to get provider config'),
  );
}

async function validateProvider(
  provider: string,
  { apiKey, useSaved = apiKey === undefined }: { useSaved?: boolean; apiKey?: string } = {},
): Promise<ProviderValidation> {
  const validate = bridge()?.validateProvider;
  if (!validate) {
    throw new Error(
      'Local provider validation is unavailable until the local validation RPC is available.',
    );
  }
  const request = { provider, useSaved, ...(apiKey !== undefined && { apiKey }) };
  return validate(request);
}

/** Nothing is stored unless every key works. */
async function saveApiKeys(
  keys: ApiKeys,
  validations: Validations = {},
): Promise<ProviderAvailability> {
  const save = bridge()?.saveApiKeys;
  if (!save) throw new Error(NO_KEY_STORE);
  const isSameAccount = createFence(() => authSession.getState().user?.id);
  const checked: Record<string, KeyValidation> = {};
  for (const { provider, field, label } of API_KEYS) {
    const apiKey = keys[field]?.trim();
    if (!apiKey) continue;
    const result = validations[provider] ?? (await validateProvider(provider, { apiKey }));
    if (result.is_valid !== true) {
      throw new Error(`${label}: ${result.message || 'Key did not validate.'}`);
    }
    checked[provider] = {
      redacted_label: result.redacted_label,
      validation_status: result.status,
      last_validated_at: result.checked_at,
    };
  }
  // The main process would keep them for whoever is signed in now.
  if (!isSameAccount()) throw new Error('Account changed while the keys were checked.');
  await save(keys, checked);
  return getProviders();
}

export const credentialRequests = {
  getManagedInferenceCredits,
  getProviders,
  saveApiKeys,

  async deleteApiKey(provider: string): Promise<ProviderAvailability> {
    const remove = bridge()?.deleteApiKey;
    if (!remove) throw new Error(NO_KEY_STORE);
    await remove(provider);
    return getProviders();
  },

  getReadiness: () =>
    readConfiguration<CredentialReadiness>('readiness', 'Failed to get readiness'),

  validateProvider,

  getProviderStates: () =>
    readConfiguration<ProviderConfiguration>('providers', 'Failed to get provider states'),
};
