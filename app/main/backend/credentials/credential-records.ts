import type { KeyValidation } from '../../../shared/channels/credentials';

export type ProviderId = 'anthropic' | 'openai' | 'google' | 'openrouter';
export type AiConnectionMethod = 'chatgpt' | 'openrouter' | 'api_key';

/** What is known of a saved key; never the key. */
export type ProviderMetadata = KeyValidation & { updated_at?: string | null };

export interface LocalProviderCredentialSnapshot {
  credentials: Partial<Record<ProviderId, { api_key: string }>>;
  metadata: Partial<Record<ProviderId, ProviderMetadata>>;
}

export interface MachineSignIn {
  provider: 'claude' | 'codex';
  detected: boolean;
  valid: boolean;
  source: string | null;
  detail: string | null;
  checked_at: string | null;
  subscription_connected?: boolean;
}

/** The provider sign-ins that were found on this computer. */
export interface MachineCredentialState {
  claude: MachineSignIn;
  codex: MachineSignIn;
  checked_at: string | null;
  available_connection_methods?: AiConnectionMethod[];
}

export const emptyProviderSnapshot = (): LocalProviderCredentialSnapshot => ({
  credentials: {},
  metadata: {},
});

export function emptyMachineState(): MachineCredentialState {
  const none = (provider: MachineSignIn['provider']): MachineSignIn => ({
    provider,
    detected: false,
    valid: false,
    source: null,
    detail: null,
    checked_at: null,
  });
  return { claude: none('claude'), codex: none('codex'), checked_at: null };
}

export const emptyMachineCredentialState = (): MachineCredentialState => ({
  ...emptyMachineState(),
  available_connection_methods: ['chatgpt', 'openrouter', 'api_key'],
});
