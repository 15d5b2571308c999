import { type Environment, SETTING } from '../../../../base/common/setting-names';
import type {
  AiConnectionMethod,
  CodexSignIn,
  KeyValidation,
  MachineSignIn,
  ProviderId,
} from '../../../shared/channels/credentials';

/** What is known of a saved key; never the key. */
export type ProviderMetadata = KeyValidation & { updated_at?: string | null };

export interface LocalProviderCredentialSnapshot {
  credentials: Partial<Record<ProviderId, { api_key: string }>>;
  metadata: Partial<Record<ProviderId, ProviderMetadata>>;
}

/** The provider sign-ins that were found on this computer; more or less is known of each. */
export interface MachineCredentialState {
  claude: MachineSignIn;
  codex: MachineSignIn & Partial<CodexSignIn>;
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

/** A build signs in with ChatGPT only under a name that OpenAI has given it. */
export const connectionMethods = (env: Environment): AiConnectionMethod[] =>
  env[SETTING.codexOAuthClientId]?.trim()
    ? ['chatgpt', 'openrouter', 'api_key']
    : ['openrouter', 'api_key'];

export const emptyMachineCredentialState = (): MachineCredentialState => ({
  ...emptyMachineState(),
  available_connection_methods: connectionMethods(process.env),
});
