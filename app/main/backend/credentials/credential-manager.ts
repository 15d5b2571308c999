import { resolveAccountId } from '../../../shared/access-token';
import type { AiConnectionMethod, ValidationStatus } from '../../../shared/channels/credentials';
import {
  emptyMachineState,
  type LocalProviderCredentialSnapshot,
  type MachineCredentialState,
} from './credential-records';

export type ActiveCodingSource =
  | 'machine-claude'
  | 'machine-codex'
  | 'account-anthropic'
  | 'account-openai'
  | 'account-openrouter'
  | 'none';

type ReadyProvider = 'anthropic' | 'openai' | 'openrouter';

export interface ProviderReadiness {
  provider: ReadyProvider;
  label: string;
  configured: boolean;
  supports_conversation: boolean;
  supports_coding: boolean;
  redacted_label: string | null;
  validation_status: ValidationStatus;
  last_validated_at: string | null;
  updated_at: string | null;
}

/** Whether the user can chat and run coding agents, and which credentials the agents use. */
export interface CredentialReadiness {
  has_saved_credentials: boolean;
  onboarding_complete: boolean;
  conversation_ready: boolean;
  coding_ready: boolean;
  active_coding_source: ActiveCodingSource;
  default_model_selection: { provider: 'openai'; model_id: string };
  model_catalog: never[];
  providers: ProviderReadiness[];
  machine: MachineCredentialState;
  available_connection_methods: AiConnectionMethod[];
}

export interface CodingCredentialResolution {
  kind: ActiveCodingSource;
  readiness: CredentialReadiness;
  apiKey?: string;
}

export type MachineCacheState = Pick<
  CredentialReadiness,
  'active_coding_source' | 'coding_ready' | 'conversation_ready'
>;

export interface CredentialManagerOptions {
  getAccessToken: () => string | null;
  detectMachineCredentials: (force: boolean) => Promise<MachineCredentialState>;
  getLocalProviderCredentialSnapshot: () => Promise<LocalProviderCredentialSnapshot>;
  /** Saves to a file whether the user can chat and run coding agents, and which credentials the agents use. */
  writeMachineCacheState?: (accountId: string, state: MachineCacheState) => Promise<void>;
}

const PROVIDER_LABELS: [ReadyProvider, string][] = [
  ['anthropic', 'Anthropic'],
  ['openai', 'OpenAI'],
  ['openrouter', 'OpenRouter'],
];

export const emptyReadiness = (
  machine: MachineCredentialState = emptyMachineState(),
): CredentialReadiness => ({
  has_saved_credentials: false,
  onboarding_complete: false,
  conversation_ready: false,
  coding_ready: false,
  active_coding_source: 'none',
  default_model_selection: { provider: 'openai', model_id: 'openai_gpt_6_1_sol' },
  model_catalog: [],
  providers: PROVIDER_LABELS.map(([provider, label]) => ({
    provider,
    label,
    configured: false,
    supports_conversation: true,
    supports_coding: true,
    redacted_label: null,
    validation_status: 'unverified',
    last_validated_at: null,
    updated_at: null,
  })),
  machine,
  available_connection_methods: [],
});

/** Returns which credentials coding agents use. Sign-ins on this computer take precedence over saved API keys. */
function findCodingSource(
  { credentials }: LocalProviderCredentialSnapshot,
  { claude, codex }: MachineCredentialState,
  isValid: (provider: ReadyProvider) => boolean,
): ActiveCodingSource {
  if (claude.detected && claude.valid) return 'machine-claude';
  const isCodexSignedIn = codex.detected && codex.valid;
  const isChatGptConnected = codex.subscription_connected === true;
  if (isCodexSignedIn || isChatGptConnected) return 'machine-codex';
  const providers = PROVIDER_LABELS.map(([provider]) => provider);
  const providerWithKey = providers.find(
    (provider) => isValid(provider) && credentials[provider]?.api_key,
  );
  return providerWithKey ? `account-${providerWithKey}` : 'none';
}

/**
 * Determines from the saved API keys and the sign-ins on this computer whether the user can chat and run coding agents.
 */
export function buildReadiness(
  snapshot: LocalProviderCredentialSnapshot,
  machine: MachineCredentialState,
): CredentialReadiness {
  const empty = emptyReadiness(machine);
  const providers = empty.providers.map((readiness) => {
    const saved = snapshot.metadata[readiness.provider];
    if (!saved) return readiness;
    return {
      ...readiness,
      configured: true,
      redacted_label: saved.redacted_label ?? null,
      validation_status: saved.validation_status,
      last_validated_at: saved.last_validated_at ?? null,
      updated_at: saved.updated_at ?? null,
    };
  });
  const isValid = (provider: ReadyProvider) =>
    providers.some(
      (readiness) =>
        readiness.provider === provider &&
        readiness.configured &&
        readiness.validation_status === 'valid',
    );
  const hasSubscription = machine.codex.subscription_connected === true;
  const isComplete = hasSubscription || PROVIDER_LABELS.some(([provider]) => isValid(provider));
  // Coding agents are available only to users who can chat, which requires a connected ChatGPT account or a valid API
  // key. Being signed in to Claude Code or Codex isn't enough.
  const source = isComplete ? findCodingSource(snapshot, machine, isValid) : 'none';
  return {
    ...empty,
    providers,
    has_saved_credentials: hasSubscription || providers.some(({ configured }) => configured),
    onboarding_complete: isComplete,
    conversation_ready: isComplete,
    coding_ready: source !== 'none',
    active_coding_source: source,
  };
}

/** Determines which of the user's API keys and sign-ins are used by coding agents. */
export class CredentialManager {
  constructor(private readonly options: CredentialManagerOptions) {}

  async resolveCodingCredentials(force = false): Promise<CodingCredentialResolution> {
    const { getAccessToken, detectMachineCredentials, getLocalProviderCredentialSnapshot } =
      this.options;
    const accountId = resolveAccountId(getAccessToken());
    if (!getAccessToken()) return { kind: 'none', readiness: emptyReadiness() };

    const [machine, snapshot] = await Promise.all([
      detectMachineCredentials(force),
      getLocalProviderCredentialSnapshot(),
    ]);
    const readiness = buildReadiness(snapshot, machine);
    if (accountId && resolveAccountId(getAccessToken()) === accountId) {
      await this.saveSummary(accountId, readiness);
    }
    const kind = readiness.active_coding_source;
    const account = PROVIDER_LABELS.find(([provider]) => kind === `account-${provider}`);
    if (!account) return { kind, readiness };
    const apiKey = snapshot.credentials[account[0]]?.api_key;
    return apiKey ? { kind, readiness, apiKey } : { kind: 'none', readiness };
  }

  private async saveSummary(accountId: string, readiness: CredentialReadiness): Promise<void> {
    const { active_coding_source, coding_ready, conversation_ready } = readiness;
    try {
      await this.options.writeMachineCacheState?.(accountId, {
        active_coding_source,
        coding_ready,
        conversation_ready,
      });
    } catch (error) {
      console.warn('[credentials] Could not keep the state of the credentials:', error);
    }
  }
}
