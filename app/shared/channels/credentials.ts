import { createRequestChannel } from './channel';

/** The providers whose API keys can be stored on this computer. */
export type ProviderId = 'anthropic' | 'openai' | 'google' | 'openrouter';

export type ValidationStatus = 'unverified' | 'valid' | 'invalid';

/** The result of checking an API key with its provider. */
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

/** The result of validating an API key, which is stored with the key. */
export interface KeyValidation {
  redacted_label: string | null;
  validation_status: ValidationStatus;
  last_validated_at: string | null;
  /** The models that can be used with this key. Null or absent if the key works for all models of the provider. */
  available_model_ids?: string[] | null;
}

export type AiConnectionMethod = 'chatgpt' | 'openrouter' | 'api_key';

/** The credentials with which Claude Code or Codex is signed in on this computer. */
export interface MachineSignIn {
  provider: 'claude' | 'codex';
  detected: boolean;
  valid: boolean;
  source: string | null;
  /** A message for the user. */
  detail: string | null;
  checked_at: string | null;
}

/**
 * How the last search for available models ended. "cached" means that it failed, but an earlier result is still valid.
 */
export type CodexModelDiscoveryStatus = 'unknown' | 'success' | 'empty' | 'failed' | 'cached';

export interface CodexSignIn extends MachineSignIn {
  /** Whether the user's Vostrel account is connected to ChatGPT. */
  subscription_connected: boolean;
  /** The ChatGPT account whose models were looked up. */
  discovery_account_id: string | null;
  available_model_ids: string[] | null;
  model_discovery_status: CodexModelDiscoveryStatus;
  last_successful_model_discovery_at: string | null;
}

/** The credentials on this computer that agents can use, such as those of Claude Code or Codex. */
export interface MachineCredentialDetection {
  claude: MachineSignIn;
  codex: CodexSignIn;
  available_connection_methods: AiConnectionMethod[];
  checked_at: string;
}

/** The status of the connection to a ChatGPT account. */
export interface CodexOAuthStatus {
  connected: boolean;
  /** A message for the user that explains why the connected account can't be used. */
  connectionError?: string;
  accountLabel: string | null;
  planType: string | null;
  /** Milliseconds since the epoch. */
  expiresAt: number | null;
}

/**
 * The status of the connection to an OpenRouter account. The connection consists of a key that OpenRouter has issued.
 */
export interface OpenRouterOAuthStatus {
  connected: boolean;
  /** A message for the user that explains why the connected account can't be used. */
  connectionError?: string;
  redactedLabel: string | null;
  validationStatus: ValidationStatus | null;
  lastValidatedAt: string | null;
  /** Always false: disconnecting deletes the key from this computer, but OpenRouter doesn't revoke it. */
  remoteRevocationSupported: false;
}

const createOAuthChannels = <Status>(name: 'codex' | 'openrouter') => ({
  status: createRequestChannel<[], Status>(`credentials:${name}-oauth-status`, 0),
  connect: createRequestChannel<[], Status>(`credentials:${name}-oauth-connect`, 0),
  disconnect: createRequestChannel<[], Status>(`credentials:${name}-oauth-disconnect`, 0),
});

export const credentialChannels = {
  validateProvider: createRequestChannel<
    [request: { provider: string; apiKey?: string; useSaved?: boolean }],
    ProviderValidation
  >('credentials:validate-provider', 1),
  saveApiKeys: createRequestChannel<
    [keys: ApiKeys, validations: Record<string, KeyValidation>],
    { success: true }
  >('credentials:save-api-keys', 2),
  deleteApiKey: createRequestChannel<[provider: string], { success: true }>(
    'credentials:delete-api-key',
    1,
  ),
  detectMachine: createRequestChannel<[force: boolean], MachineCredentialDetection>(
    'credentials:detect-machine',
    1,
  ),
  recheckMachine: createRequestChannel<[], MachineCredentialDetection>(
    'credentials:recheck-machine',
    0,
  ),
  codexOAuth: createOAuthChannels<CodexOAuthStatus>('codex'),
  openRouterOAuth: createOAuthChannels<OpenRouterOAuthStatus>('openrouter'),
};
