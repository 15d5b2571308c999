import type { ServiceRecord } from '../ipc-result';
import { request } from './channel';

export type ValidationStatus = 'unverified' | 'valid' | 'invalid';

/** What the provider said of a key. */
export interface ProviderValidation {
  provider: string;
  status: ValidationStatus;
  is_valid: boolean;
  message: string;
  redacted_label: string | null;
  checked_at: string | null;
}

export interface ApiKeys {
  anthropic_api_key?: string;
  openai_api_key?: string;
  google_api_key?: string;
}

/** What is kept beside a saved key. */
export interface KeyValidation {
  redacted_label: string | null;
  validation_status: ValidationStatus;
  last_validated_at: string | null;
}

const providerSignIn = (name: 'codex' | 'openrouter') => ({
  status: request<[], ServiceRecord>(`credentials:${name}-oauth-status`, 0),
  connect: request<[], ServiceRecord>(`credentials:${name}-oauth-connect`, 0),
  disconnect: request<[], ServiceRecord>(`credentials:${name}-oauth-disconnect`, 0),
});

export const credentialChannels = {
  validateProvider: request<
    [request: { provider: string; apiKey?: string; useSaved?: boolean }],
    ProviderValidation
  >('credentials:validate-provider', 1),
  saveApiKeys: request<
    [keys: ApiKeys, validations: Record<string, KeyValidation>],
    { success: true }
  >('credentials:save-api-keys', 2),
  deleteApiKey: request<[provider: string], { success: true }>('credentials:delete-api-key', 1),
  detectMachine: request<[force: boolean], ServiceRecord>('credentials:detect-machine', 1),
  recheckMachine: request<[], ServiceRecord>('credentials:recheck-machine', 0),
  codexOAuth: providerSignIn('codex'),
  openRouterOAuth: providerSignIn('openrouter'),
};
