import { REHEARSAL_MODEL_ID } from '../../runtime-link';
import { type DesktopCredentials, hasValidKey } from './desktop-credentials';
import {
  type CatalogModel,
  DEFAULT_MODEL,
  MODEL_CATALOG,
  type ModelProvider,
  RESOLVED_MODEL_NAMES,
} from './model-catalog';

const PROVIDERS: [ModelProvider, string][] = [
  ['anthropic', 'Anthropic'],
  ['openai', 'OpenAI'],
  ['openrouter', 'OpenRouter'],
];

const lists = (ids: string[] | null | undefined, model: CatalogModel) =>
  !ids || ids.includes(model.id) || ids.includes(model.apiName);

const paidBySubscription = (model: CatalogModel, { machine: { codex } }: DesktopCredentials) =>
  model.codexSubscription &&
  codex.subscription_connected === true &&
  lists(codex.available_model_ids, model);

const SUBSCRIPTION_CHECK_LASTS_MS = 300_000;

/** Whether a ChatGPT subscription pays for the model that nobody has looked at for a while. */
export function needsSubscriptionCheck(model: CatalogModel, credentials: DesktopCredentials, now: number) {
  const { last_successful_model_discovery_at: succeededAt, checked_at } = credentials.machine.codex;
  const age = now - Date.parse(succeededAt ?? checked_at ?? '');
  return paidBySubscription(model, credentials) && !(age <= SUBSCRIPTION_CHECK_LASTS_MS);
}

/** Whether the user's own credentials reach a model, as far as the desktop has found out. */
export function isModelAccessible(model: CatalogModel, credentials: DesktopCredentials): boolean {
  if (model.id === REHEARSAL_MODEL_ID) return true;
  return (
    (hasValidKey(credentials, model.provider) &&
      lists(credentials.providers[model.provider]?.available_model_ids, model)) ||
    paidBySubscription(model, credentials)
  );
}

function catalogEntry(model: CatalogModel, credentials: DesktopCredentials) {
  const ids = credentials.providers[model.provider]?.available_model_ids;
  // Without a key the window says itself what is missing.
  const available = isModelAccessible(model, credentials) || lists(ids, model);
  return {
    model_selection: { provider: model.provider, model_id: model.id },
    model_id: model.id,
    label: model.label,
    help: model.help,
    provider: model.provider,
    personal_credential_provider: model.provider,
    user_selectable: true,
    default_enabled: model.shownAtFirst,
    available,
    unavailable_reason: available ? null : 'Your account with the provider does not include it.',
    reasoning_efforts: model.efforts,
    default_effort: model.defaultEffort,
    codex_subscription_supported: model.codexSubscription,
    capabilities: ['chat', 'coding'],
    is_ai: model.id !== REHEARSAL_MODEL_ID,
  };
}

export function getProviderConfiguration(credentials: DesktopCredentials) {
  const { providers, machine } = credentials;
  return {
    providers: PROVIDERS.map(([provider, label]) => {
      const state = providers[provider];
      return {
        provider,
        label,
        configured: state !== undefined,
        supports_conversation: true,
        supports_coding: true,
        redacted_label: state?.redacted_label ?? null,
        validation_status: state?.validation_status ?? 'unverified',
        last_validated_at: state?.last_validated_at ?? null,
        updated_at: state?.updated_at ?? null,
      };
    }),
    machine,
    default_model_selection: DEFAULT_MODEL,
    model_catalog: MODEL_CATALOG.map((model) => catalogEntry(model, credentials)),
    resolved_model_names: RESOLVED_MODEL_NAMES,
  };
}

function codingSource(credentials: DesktopCredentials): string {
  const { claude, codex } = credentials.machine;
  if (claude.detected && claude.valid) return 'machine-claude';
  if ((codex.detected && codex.valid) || codex.subscription_connected) return 'machine-codex';
  const provider = PROVIDERS.find(([name]) => hasValidKey(credentials, name))?.[0];
  return provider ? `account-${provider}` : 'none';
}

/** Whether the user can start, by the desktop's own rule: a sign-in found on the machine alone is not enough. */
export function getCredentialReadiness(credentials: DesktopCredentials) {
  const subscription = credentials.machine.codex.subscription_connected === true;
  const ready = subscription || PROVIDERS.some(([provider]) => hasValidKey(credentials, provider));
  const source = ready ? codingSource(credentials) : 'none';
  return {
    ...getProviderConfiguration(credentials),
    has_saved_credentials:
      subscription || PROVIDERS.some(([provider]) => credentials.providers[provider]),
    onboarding_complete: ready,
    conversation_ready: ready,
    coding_ready: source !== 'none',
    active_coding_source: source,
    available_connection_methods: credentials.machine.available_connection_methods ?? [],
  };
}
