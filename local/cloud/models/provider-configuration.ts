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

const includesModel = (ids: string[] | null | undefined, model: CatalogModel) =>
  !ids || ids.includes(model.id) || ids.includes(model.apiName);

const paidBySubscription = (model: CatalogModel, { machine: { codex } }: DesktopCredentials) =>
  model.codexSubscription &&
  codex.subscription_connected === true &&
  includesModel(codex.available_model_ids, model);

const SUBSCRIPTION_CHECK_LASTS_MS = 300_000;

/** Returns whether a ChatGPT subscription pays for the model, but wasn't checked recently. */
export function needsSubscriptionCheck(
  model: CatalogModel,
  credentials: DesktopCredentials,
  now: number,
) {
  const { last_successful_model_discovery_at: succeededAt, checked_at } = credentials.machine.codex;
  const age = now - Date.parse(succeededAt ?? checked_at ?? '');
  const wasCheckedRecently = age <= SUBSCRIPTION_CHECK_LASTS_MS;
  return paidBySubscription(model, credentials) && !wasCheckedRecently;
}

/** Returns whether the user's own credentials give access to a model, as far as the desktop application knows. */
export function isModelAccessible(model: CatalogModel, credentials: DesktopCredentials): boolean {
  if (model.id === REHEARSAL_MODEL_ID) return true;
  return (
    (hasValidKey(credentials, model.provider) &&
      includesModel(credentials.providers[model.provider]?.available_model_ids, model)) ||
    paidBySubscription(model, credentials)
  );
}

/** Returns a model as clients receive it, and whether the user's credentials give access to it. */
function catalogEntry(model: CatalogModel, credentials: DesktopCredentials) {
  const ids = credentials.providers[model.provider]?.available_model_ids;
  // If there is no API key, `includesModel` returns true, because it isn't known yet which models the key will include.
  // The model is then listed as available, and the application explains that the key is missing.
  const available = isModelAccessible(model, credentials) || includesModel(ids, model);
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
    unavailable_reason: available ? null : 'Your provider account does not include this model.',
    reasoning_efforts: model.efforts,
    default_effort: model.defaultEffort,
    codex_subscription_supported: model.codexSubscription,
    capabilities: ['chat', 'coding'],
    is_ai: model.id !== REHEARSAL_MODEL_ID,
  };
}

/** Returns all model providers with the state of the user's credentials, and the catalog of their models. */
export function getModelProvidersAndCatalog(credentials: DesktopCredentials) {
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

/**
 * Returns the state of the user's credentials, and whether the user can start chatting. Chatting requires an API key or
 * a connected ChatGPT subscription. Being signed in to another coding agent on this computer isn't enough.
 */
export function getCredentialStatus(credentials: DesktopCredentials) {
  const hasSubscription = credentials.machine.codex.subscription_connected === true;
  const canChat =
    hasSubscription || PROVIDERS.some(([provider]) => hasValidKey(credentials, provider));
  const source = canChat ? codingSource(credentials) : 'none';
  return {
    ...getModelProvidersAndCatalog(credentials),
    has_saved_credentials:
      hasSubscription || PROVIDERS.some(([provider]) => credentials.providers[provider]),
    onboarding_complete: canChat,
    conversation_ready: canChat,
    coding_ready: source !== 'none',
    active_coding_source: source,
    available_connection_methods: credentials.machine.available_connection_methods ?? [],
  };
}
