import type { CreditWallet } from '../services/cloud/credentials/credits';
import {
  type CatalogModel,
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
  /** The models that the plan included when it was last read. Only filled while the credits can't be confirmed. */
  formerlyIncluded: ReadonlySet<string>;
  /** All models that the user can use, whether through their own providers or paid by the cloud service. */
  providers: ProviderAvailability;
}

const PAYERS = ['anthropic', 'openai', 'openrouter'] as const;

function withPaidModels(
  ownProviders: ProviderAvailability,
  paid: ReadonlySet<string>,
): ProviderAvailability {
  if (paid.size === 0) return ownProviders;
  const isPaid = ({ model_id }: CatalogModel) => paid.has(model_id);
  const raised = ownProviders.model_catalog
    .filter(isPaid)
    .map(({ provider, personal_credential_provider }) => personal_credential_provider ?? provider);
  const flags = PAYERS.map((name) => [name, ownProviders[name] || raised.includes(name)]);
  return {
    ...ownProviders,
    ...Object.fromEntries(flags),
    model_catalog: ownProviders.model_catalog.map((entry) =>
      isPaid(entry)
        ? { ...entry, available: true, unavailable_reason: null }
        : // The provider is now marked as available, so its other models need a mark of their own.
          { ...entry, available: isModelUsable(entry.model_selection, ownProviders, true) },
    ),
  };
}

/** Determines which models are available to the user through their own providers and through credits. */
export function getCreditAccess(
  { status, summary, billingEnabled, walletSpendMode }: CreditFacts,
  /** Whether the user wants to pay with credits. Null if they haven't decided. */
  walletPreference: boolean | null | undefined,
  ownProviders: ProviderAvailability,
): CreditAccess {
  const confirmedCredits = status === 'ready' && summary?.stale === false ? summary : null;
  const chosen =
    walletSpendMode === 'user_choice'
      ? (walletPreference ?? summary?.wallet_preference ?? summary?.wallet_enabled)
      : summary?.wallet_enabled;
  const isWalletOn = billingEnabled && chosen === true;
  const hasCredits =
    isWalletOn && confirmedCredits?.wallet_enabled === true && confirmedCredits.available_usd > 0;
  const included = summary?.included_usage?.has_capacity ? (summary.included_models ?? []) : [];
  const paidModels = new Set([
    ...(hasCredits ? (confirmedCredits.credit_models ?? confirmedCredits.allowed_models) : []),
    ...(confirmedCredits ? included : []),
  ]);
  return {
    isWalletOn,
    isBalanceConfirmed: confirmedCredits !== null,
    paidModels,
    formerlyIncluded: new Set(confirmedCredits ? [] : included),
    providers: withPaidModels(ownProviders, paidModels),
  };
}

export interface ModelAccess {
  /** Whether neither the user's providers nor their credits can pay for the selected model. */
  isModelUnavailable: boolean;
  /** Whether the model requires credits, but the balance is unknown. */
  isBalanceUnconfirmed: boolean;
  /** Whether any model is available for chats. */
  hasUsableModel: boolean;
}

export function getModelAccess(
  selection: ModelSelection,
  credits: CreditAccess,
  ownProviders: ProviderAvailability,
): ModelAccess {
  const { providers, isBalanceConfirmed } = credits;
  const { model_catalog, anthropic, openai, google } = providers;
  const isOwn = isModelUsable(selection, ownProviders, true);
  const isPaidFor = !isOwn && isBalanceConfirmed && credits.paidModels.has(selection.model_id);
  const wasIncluded = !isOwn && credits.formerlyIncluded.has(selection.model_id);
  const canChat = (entry: CatalogModel) =>
    entry.capabilities?.includes('chat') === true &&
    isModelUsable(entry.model_selection, providers);
  return {
    isModelUnavailable: model_catalog.length > 0 && !isModelUsable(selection, providers, true),
    isBalanceUnconfirmed: wasIncluded || (!isOwn && credits.isWalletOn && !isBalanceConfirmed),
    hasUsableModel:
      isPaidFor ||
      wasIncluded ||
      (model_catalog.length > 0 ? model_catalog.some(canChat) : anthropic || openai || google),
  };
}
