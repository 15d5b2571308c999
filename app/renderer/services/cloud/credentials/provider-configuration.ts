import type { ValidationStatus } from '../../../../shared/channels/credentials';
import type { CatalogModel, ModelSelection, ProviderAvailability } from './model-selection';

export type ModelDiscoveryStatus = 'unknown' | 'success' | 'cached' | 'empty' | 'failed';

/** The model providers with their credentials, and the available models, as reported by the service. */
export interface ProviderConfiguration {
  providers: {
    provider: string;
    configured: boolean;
    validation_status: ValidationStatus;
    [field: string]: unknown;
  }[];
  machine?: {
    codex?: {
      subscription_connected?: boolean;
      model_discovery_status?: ModelDiscoveryStatus;
      [field: string]: unknown;
    } | null;
    claude?: { valid?: boolean; [field: string]: unknown } | null;
    [field: string]: unknown;
  } | null;
  default_model_selection: ModelSelection;
  model_catalog: CatalogModel[];
  resolved_model_names?: Record<string, string>;
  [field: string]: unknown;
}

export interface CredentialReadiness extends ProviderConfiguration {
  onboarding_complete: boolean;
  has_saved_credentials?: boolean;
  conversation_ready?: boolean;
  coding_ready?: boolean;
  /** The ways to connect the provider, such as `chatgpt`, `openrouter` or `api_key`. */
  available_connection_methods?: string[];
}

export const canConnectChatGpt = (readiness: CredentialReadiness | null | undefined): boolean =>
  readiness?.available_connection_methods?.includes('chatgpt') ?? false;

/** Returns the names of the accounts that the user can connect instead of entering an API key. */
export const formatConnectableProviders = (
  readiness: CredentialReadiness | null | undefined,
): string => (canConnectChatGpt(readiness) ? 'ChatGPT or OpenRouter' : 'OpenRouter');

export const hasValidApiKey = (configuration: ProviderConfiguration, provider?: string): boolean =>
  configuration.providers.some(
    (entry) =>
      (provider === undefined || entry.provider === provider) &&
      entry.configured &&
      entry.validation_status === 'valid',
  );

/** Determines for which model providers the user has valid credentials, and which models they offer. */
export function providerAvailabilityFromConfig(
  configuration: ProviderConfiguration,
): ProviderAvailability {
  const { machine } = configuration;
  return {
    anthropic: hasValidApiKey(configuration, 'anthropic'),
    openai: hasValidApiKey(configuration, 'openai'),
    openrouter: hasValidApiKey(configuration, 'openrouter'),
    google: false,
    ...(machine && {
      codex_subscription_connected: machine.codex?.subscription_connected === true,
    }),
    default_model_selection: configuration.default_model_selection,
    model_catalog: configuration.model_catalog,
    resolved_model_names: configuration.resolved_model_names,
  };
}
