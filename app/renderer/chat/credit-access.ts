import type { CreditWallet } from '../services/cloud/credentials/credits';
import {
  type CatalogModel,
  hasCredentialsForModel,
  isModelUsable,
  type ModelSelection,
  type ProviderAvailability,
} from '../services/cloud/credentials/model-selection';

/** The known state of the credits with which the cloud service pays for models. */
export interface CreditFacts {
  status: 'unavailable' | 'loading' | 'ready' | 'error';
  summary: CreditWallet | null;
  billingEnabled: boolean;
  walletSpendMode?: string;
}

export interface CreditAccess {
  isWalletOn: boolean;
  isBalanceConfirmed: boolean;
  /** The IDs of the models that the cloud service pays for. */
  paidModels: ReadonlySet<string>;
  unconfirmedIncludedModels: ReadonlySet<string>;
  /**
   * All models that are available to the user: those of the user's own AI providers, and those that the cloud service
   * pays for.
   */
  providers: ProviderAvailability;
}

/** Marks models as available if the cloud service pays for them. Also marks their providers. */
function withPaidModels(
  ownProviders: ProviderAvailability,
  paidModels: ReadonlySet<string>,
): ProviderAvailability {
  if (paidModels.size === 0) return ownProviders;
  const isPaid = ({ model_id }: CatalogModel) => paidModels.has(model_id);
  const paidProviders = ownProviders.model_catalog
    .filter(isPaid)
    .map(({ provider, personal_credential_provider }) => personal_credential_provider ?? provider);
  const isAvailable = (provider: 'anthropic' | 'openai' | 'openrouter') =>
    ownProviders[provider] || paidProviders.includes(provider);

  const modelCatalog = ownProviders.model_catalog.map((entry) => {
    if (isPaid(entry)) return { ...entry, available: true, unavailable_reason: null };
    // Credits don't pay for this model, so it is only available through the user's own providers.
    return { ...entry, available: hasCredentialsForModel(entry.model_selection, ownProviders) };
  });
  return {
    ...ownProviders,
    anthropic: isAvailable('anthropic'),
    openai: isAvailable('openai'),
    openrouter: isAvailable('openrouter'),
    model_catalog: modelCatalog,
  };
}

function paysWithCredits(
  { summary, billingEnabled, walletSpendMode }: CreditFacts,
  walletPreference: boolean | null | undefined,
): boolean {
  const isUserChoice = walletSpendMode === 'user_choice';
  const choice = isUserChoice ? (walletPreference ?? summary?.wallet_preference) : null;
  return billingEnabled && (choice ?? summary?.wallet_enabled) === true;
}

/** Determines which models are available to the user through their own providers and through credits. */
export function getCreditAccess(
  facts: CreditFacts,
  /** Whether the user wants to pay with credits. Null if they haven't decided. */
  walletPreference: boolean | null | undefined,
  ownProviders: ProviderAvailability,
): CreditAccess {
  const { status, summary } = facts;
  const isWalletOn = paysWithCredits(facts, walletPreference);
  const confirmedCredits = status === 'ready' && summary?.stale === false ? summary : null;
  const includedModels = summary?.included_usage?.has_capacity
    ? (summary.included_models ?? [])
    : [];

  const paidModels = new Set<string>();
  if (confirmedCredits) {
    const { wallet_enabled, available_usd, credit_models, allowed_models } = confirmedCredits;
    const hasCredits = isWalletOn && wallet_enabled && available_usd > 0;
    const creditModels = hasCredits ? (credit_models ?? allowed_models) : [];
    for (const model of [...creditModels, ...includedModels]) paidModels.add(model);
  }
  return {
    isWalletOn,
    isBalanceConfirmed: confirmedCredits !== null,
    paidModels,
    unconfirmedIncludedModels: new Set(confirmedCredits ? [] : includedModels),
    providers: withPaidModels(ownProviders, paidModels),
  };
}

export interface ModelAccess {
  /**
   * Whether the selected model can't be used, because the user hasn't connected its provider and the cloud service
   * doesn't pay for it.
   */
  isModelUnavailable: boolean;
  /** Whether the model requires credits, but the balance is unknown. */
  isBalanceUnconfirmed: boolean;
  /** Whether any model is available for chats. */
  hasUsableModel: boolean;
}

/** Determines whether the selected model can be used and paid for, and whether any model can be used for chats. */
export function getModelAccess(
  selection: ModelSelection,
  credits: CreditAccess,
  ownProviders: ProviderAvailability,
): ModelAccess {
  const { providers, isBalanceConfirmed } = credits;
  const { model_catalog, anthropic, openai, google } = providers;
  const isCatalogKnown = model_catalog.length > 0;
  const canChat = (entry: CatalogModel) =>
    entry.capabilities?.includes('chat') === true &&
    isModelUsable(entry.model_selection, providers);
  const hasChatModel = isCatalogKnown ? model_catalog.some(canChat) : anthropic || openai || google;

  const needsCredits = !hasCredentialsForModel(selection, ownProviders);
  const isPaidFor =
    needsCredits && isBalanceConfirmed && credits.paidModels.has(selection.model_id);
  // Whether the model was included in the user's plan when the plan was last loaded. This may have changed since.
  const wasIncluded = needsCredits && credits.unconfirmedIncludedModels.has(selection.model_id);
  return {
    isModelUnavailable: isCatalogKnown && !hasCredentialsForModel(selection, providers),
    isBalanceUnconfirmed:
      wasIncluded || (needsCredits && credits.isWalletOn && !isBalanceConfirmed),
    hasUsableModel: isPaidFor || wasIncluded || hasChatModel,
  };
}
