import { request } from './channel';

/** Whose keys the desktop keeps. */
export type ProviderId = 'anthropic' | 'openai' | 'google' | 'openrouter';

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
  /** Null or absent when all of the provider's models may be offered. */
  available_model_ids?: string[] | null;
}

export type AiConnectionMethod = 'chatgpt' | 'openrouter' | 'api_key';

/** A coding agent's own sign-in on this computer. */
export interface MachineSignIn {
  provider: 'claude' | 'codex';
  detected: boolean;
  valid: boolean;
  source: string | null;
  /** A sentence for the user. */
  detail: string | null;
  checked_at: string | null;
}

/** "cached" stands in for a failed look-up while the last good one is fresh. */
export type CodexModelDiscoveryStatus = 'unknown' | 'success' | 'empty' | 'failed' | 'cached';

export interface CodexSignIn extends MachineSignIn {
  /** The account has connected ChatGPT. */
  subscription_connected: boolean;
  /** The ChatGPT account that the models were looked up for. */
  discovery_account_id: string | null;
  available_model_ids: string[] | null;
  model_discovery_status: CodexModelDiscoveryStatus;
  last_successful_model_discovery_at: string | null;
}

/** What was found on this computer that agents can work with. */
export interface MachineCredentialDetection {
  claude: MachineSignIn;
  codex: CodexSignIn;
  available_connection_methods: AiConnectionMethod[];
  checked_at: string;
}

/** The connected ChatGPT account. */
export interface CodexOAuthStatus {
  connected: boolean;
  /** Why the connected account is of no use: a sentence for the user. */
  connectionError?: string;
  accountLabel: string | null;
  planType: string | null;
  /** Milliseconds since the epoch. */
  expiresAt: number | null;
}

/** The connected OpenRouter account: a key that OpenRouter made for this application. */
export interface OpenRouterOAuthStatus {
  connected: boolean;
  /** Why the connected account is of no use: a sentence for the user. */
  connectionError?: string;
  redactedLabel: string | null;
  validationStatus: ValidationStatus | null;
  lastValidatedAt: string | null;
  /** Disconnecting removes the key from this computer; at OpenRouter it stays. */
  remoteRevocationSupported: false;
}

const providerSignIn = <Status>(name: 'codex' | 'openrouter') => ({
  status: request<[], Status>(`credentials:${name}-oauth-status`, 0),
  connect: request<[], Status>(`credentials:${name}-oauth-connect`, 0),
  disconnect: request<[], Status>(`credentials:${name}-oauth-disconnect`, 0),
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
  detectMachine: request<[force: boolean], MachineCredentialDetection>(
    'credentials:detect-machine',
    1,
  ),
  recheckMachine: request<[], MachineCredentialDetection>('credentials:recheck-machine', 0),
  codexOAuth: providerSignIn<CodexOAuthStatus>('codex'),
  openRouterOAuth: providerSignIn<OpenRouterOAuthStatus>('openrouter'),
};
