import type { ModelSelection } from '../../../../shared/model-selection';

export type ProviderId = 'anthropic' | 'openai' | 'google' | 'openrouter';

export type { ModelSelection };

export interface CatalogModel {
  model_selection: ModelSelection;
  model_id: string;
  label: string;
  provider: string;
  /** The provider whose API key or sign-in gives access to the model. Only set if it differs from `provider`. */
  personal_credential_provider?: string | null;
  user_selectable?: boolean;
  available?: boolean;
  default_enabled?: boolean;
  codex_subscription_supported?: boolean;
  capabilities?: string[];
  /** Whether the model is an AI. This is only false for the built-in rehearsal model, which simulates one. */
  is_ai?: boolean;
  help?: string | null;
  unavailable_reason?: string | null;
  /** Sorted from the lowest to the highest effort. */
  reasoning_efforts?: string[];
  default_effort?: string | null;
  [field: string]: unknown;
}

export interface ProviderAvailability {
  anthropic: boolean;
  openai: boolean;
  openrouter?: boolean;
  google: false;
  /** Whether a Codex subscription is connected on this computer. Missing if the service doesn't know. */
  codex_subscription_connected?: boolean;
  default_model_selection: ModelSelection;
  model_catalog: CatalogModel[];
  resolved_model_names?: Record<string, string>;
  /** The IDs of the models that the user has enabled. Missing if the service doesn't know them. */
  enabled_model_ids?: string[];
}

const SELECTABLE_PROVIDERS: readonly unknown[] = ['anthropic', 'openai', 'openrouter'];

export function isModelSelection(value: unknown): value is ModelSelection {
  if (typeof value !== 'object' || value === null) return false;
  const { provider, model_id, effort } = value as Partial<Record<keyof ModelSelection, unknown>>;
  return (
    SELECTABLE_PROVIDERS.includes(provider) &&
    typeof model_id === 'string' &&
    model_id !== '' &&
    (effort === undefined || effort === null || typeof effort === 'string')
  );
}

export const modelSelectionKey = ({ provider, model_id }: ModelSelection): string =>
  `${provider}:${model_id}`;

export const isSameModel = (a: ModelSelection, b: ModelSelection): boolean =>
  a.provider === b.provider && a.model_id === b.model_id;

export const isSameModelAndEffort = (a: ModelSelection, b: ModelSelection): boolean =>
  isSameModel(a, b) && (a.effort ?? null) === (b.effort ?? null);

export const findCatalogModel = (
  selection: ModelSelection,
  { model_catalog }: Pick<ProviderAvailability, 'model_catalog'>,
): CatalogModel | undefined =>
  model_catalog.find((entry) => isSameModel(entry.model_selection, selection));

export const modelLabel = (selection: ModelSelection, availability: ProviderAvailability): string =>
  findCatalogModel(selection, availability)?.label ?? modelSelectionKey(selection);

/**
 * Returns the provider under which the model picker lists a model. The rehearsal model, which only simulates an AI, is
 * listed under “built-in”.
 */
export const getDisplayedProvider = ({
  provider,
  is_ai,
}: Pick<CatalogModel, 'provider' | 'is_ai'>): string => (is_ai === false ? 'built-in' : provider);

export function modelProviderOf(
  selection: ModelSelection,
  availability: ProviderAvailability,
): string {
  const entry = findCatalogModel(selection, availability);
  return entry ? getDisplayedProvider(entry) : selection.provider;
}

export function isProviderAvailable(provider: string, availability: ProviderAvailability): boolean {
  switch (provider) {
    case 'anthropic':
    case 'openai':
      return availability[provider];
    case 'openrouter':
      return availability.openrouter === true;
    default:
      return false;
  }
}

export const isModelEnabled = (
  { model_id, default_enabled }: CatalogModel,
  { enabled_model_ids }: Pick<ProviderAvailability, 'enabled_model_ids'>,
): boolean => enabled_model_ids?.includes(model_id) ?? default_enabled !== false;

/**
 * Returns whether a model is available and the user has the credentials for it. Doesn't check whether the user may
 * select it.
 */
export function hasCredentialsForCatalogModel(
  model: CatalogModel,
  availability: ProviderAvailability,
): boolean {
  if (model.available === false) return false;
  // The rehearsal model, which only simulates an AI, is built in and needs no credentials.
  if (model.is_ai === false) return true;

  const runsOnSubscription =
    model.provider === 'openai' &&
    model.codex_subscription_supported === true &&
    availability.codex_subscription_connected === true;
  const credentialProvider = model.personal_credential_provider ?? model.provider;
  return runsOnSubscription || isProviderAvailable(credentialProvider, availability);
}

/** Returns whether the user has the credentials for a model and can select it. */
export const isCatalogModelUsable = (
  model: CatalogModel,
  availability: ProviderAvailability,
): boolean =>
  model.user_selectable !== false &&
  isModelEnabled(model, availability) &&
  hasCredentialsForCatalogModel(model, availability);

/** Removes the rehearsal model, which only simulates an AI, so that it never becomes the default for new chats. */
export const excludeSimulatedAiModels = (
  availability: ProviderAvailability,
): ProviderAvailability => ({
  ...availability,
  model_catalog: availability.model_catalog.filter((entry) => entry.is_ai !== false),
});

/** Returns whether the selected model is the rehearsal model, which only simulates an AI. */
export const isSimulatedAiModel = (
  selection: ModelSelection,
  { model_catalog }: Pick<ProviderAvailability, 'model_catalog'>,
): boolean => findCatalogModel(selection, { model_catalog })?.is_ai === false;

/** Returns whether the rehearsal model, which only simulates an AI, is selected because no real model can be used. */
export const isSimulatedAiUsedAsFallback = (
  selection: ModelSelection,
  availability: ProviderAvailability,
): boolean =>
  isSimulatedAiModel(selection, availability) &&
  !excludeSimulatedAiModels(availability).model_catalog.some((entry) =>
    isCatalogModelUsable(entry, availability),
  );

export function hasCredentialsForModel(
  selection: ModelSelection,
  availability: ProviderAvailability,
): boolean {
  const entry = findCatalogModel(selection, availability);
  return entry !== undefined && hasCredentialsForCatalogModel(entry, availability);
}

export function isModelUsable(
  selection: ModelSelection,
  availability: ProviderAvailability,
): boolean {
  const entry = findCatalogModel(selection, availability);
  return entry !== undefined && isCatalogModelUsable(entry, availability);
}

export const firstUsableCatalogModel = (
  availability: ProviderAvailability,
): ModelSelection | undefined =>
  availability.model_catalog.find((entry) => isCatalogModelUsable(entry, availability))
    ?.model_selection;

export function effectiveDefaultModel(availability: ProviderAvailability): ModelSelection {
  const preferred = availability.default_model_selection;
  return isModelUsable(preferred, availability)
    ? preferred
    : (firstUsableCatalogModel(availability) ?? preferred);
}

export function usableModelSelection(
  selection: ModelSelection,
  availability: ProviderAvailability,
): ModelSelection {
  const replacement = effectiveDefaultModel(availability);
  return !isModelUsable(selection, availability) && isModelUsable(replacement, availability)
    ? replacement
    : selection;
}

/**
 * Returns the model and effort to use for a stored selection. Replaces a model that can't be used, and an effort that
 * the model doesn't support. With `ignoreSelectability`, also keeps a model that the user can no longer select, if the
 * user has credentials for it.
 */
export function resolveModelSelection(
  stored: unknown,
  availability: ProviderAvailability,
  ignoreSelectability = false,
): ModelSelection {
  if (!isModelSelection(stored)) return effectiveDefaultModel(availability);
  const isCatalogKnown = availability.model_catalog.length > 0;
  if (!isCatalogKnown) return stored;
  const canKeepModel = ignoreSelectability ? hasCredentialsForModel : isModelUsable;
  if (!canKeepModel(stored, availability)) {
    return usableModelSelection(stored, availability);
  }
  const { reasoning_efforts = [], default_effort = null } =
    findCatalogModel(stored, availability) ?? {};
  const { effort } = stored;
  const isEffortSupported =
    !effort || reasoning_efforts.length === 0 || reasoning_efforts.includes(effort);
  return isEffortSupported ? stored : { ...stored, effort: default_effort };
}
