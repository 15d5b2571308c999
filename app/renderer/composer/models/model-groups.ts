/*
 * Arranges the selectable models of the catalog in groups by provider, and decides what the picker
 * says about models that can't be used yet. The check for a missing connection works on a finished
 * group, because it depends on all models of that provider.
 */
import {
  type CatalogModel,
  getDisplayedProvider,
  isCatalogModelUsable,
  isModelEnabled,
  type ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';

/** The providers in the model picker, in their order. Google's models are never offered for chats. */
const PROVIDER_PICKER_ORDER = ['openai', 'anthropic', 'openrouter', 'built-in'] as const;

const PROVIDER_LABELS: Readonly<Record<string, string>> = {
  openai: 'OpenAI',
  anthropic: 'Claude',
  google: 'Gemini',
  openrouter: 'OpenRouter',
  'built-in': 'Built in',
};

/**
 * Falls back to the provider's id if it has no label here.
 */
export const getProviderLabel = (provider: string): string => PROVIDER_LABELS[provider] ?? provider;

export interface ModelGroup {
  provider: string;
  label: string;
  models: CatalogModel[];
}

export function groupCatalogByProvider(availability: ProviderAvailability): ModelGroup[] {
  // Only an explicit false hides a model; a missing user_selectable value keeps it.
  const offered = availability.model_catalog.filter(
    (entry) => entry.user_selectable !== false && isModelEnabled(entry, availability),
  );
  // Models whose displayed provider isn't in the order list are dropped, and so are providers
  // without models. The returned groups are therefore never empty.
  return PROVIDER_PICKER_ORDER.map((provider) => ({
    provider,
    label: getProviderLabel(provider),
    models: offered.filter((entry) => getDisplayedProvider(entry) === provider),
  })).filter(({ models }) => models.length > 0);
}

/**
 * Matters only when no model of the group is usable. Even a connected provider then counts as
 * needing a connection if none of its models gives a reason for being unavailable.
 */
function isProviderGroupConnected(group: ModelGroup, availability: ProviderAvailability): boolean {
  switch (group.provider) {
    case 'anthropic':
      return availability.anthropic;
    case 'openrouter':
      return availability.openrouter === true;
    case 'openai':
      // A subscription counts only if at least one model in the group supports it; an API
      // connection is enough by itself.
      return (
        availability.openai ||
        (availability.codex_subscription_connected === true &&
          group.models.some((entry) => entry.codex_subscription_supported))
      );
    default:
      return false;
  }
}

/** Whether the user must connect the provider before any of its models can be selected. */
export const needsProviderConnection = (
  group: ModelGroup,
  availability: ProviderAvailability,
): boolean =>
  !group.models.some((entry) => isCatalogModelUsable(entry, availability)) &&
  (!isProviderGroupConnected(group, availability) ||
    group.models.every((entry) => !entry.unavailable_reason));

export function modelRowTitle(entry: CatalogModel, isSelectable: boolean): string | undefined {
  // The reason takes precedence, even for a model that is selectable.
  if (entry.unavailable_reason) return entry.unavailable_reason;
  if (isSelectable) return entry.help ?? undefined;
  return `Add a ${getProviderLabel(entry.provider)} API key to use this model`;
}
