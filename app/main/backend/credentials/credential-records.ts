import { type Environment, SETTING } from '../../../../base/common/setting-names';
import type {
  AiConnectionMethod,
  CodexSignIn,
  KeyValidation,
  MachineSignIn,
  ProviderId,
} from '../../../shared/channels/credentials';

/** Information about a saved API key, without the key itself. */
export type ProviderMetadata = KeyValidation & { updated_at?: string | null };

export interface LocalProviderCredentialSnapshot {
  credentials: Partial<Record<ProviderId, { api_key: string }>>;
  metadata: Partial<Record<ProviderId, ProviderMetadata>>;
}

/** The sign-ins of Claude Code and Codex that were found on this computer. */
export interface MachineCredentialState {
  claude: MachineSignIn;
  codex: MachineSignIn & Partial<CodexSignIn>;
  checked_at: string | null;
  available_connection_methods?: AiConnectionMethod[];
}

export const createEmptyProviderCredentials = (): LocalProviderCredentialSnapshot => ({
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

/** Returns how users can connect AI providers. ChatGPT is available only if this build has a client ID from OpenAI. */
export const getAiConnectionMethods = (env: Environment): AiConnectionMethod[] =>
  env[SETTING.codexOAuthClientId]?.trim()
    ? ['chatgpt', 'openrouter', 'api_key']
    : ['openrouter', 'api_key'];

export const emptyMachineCredentialState = (): MachineCredentialState => ({
  ...emptyMachineState(),
  available_connection_methods: getAiConnectionMethods(process.env),
});
