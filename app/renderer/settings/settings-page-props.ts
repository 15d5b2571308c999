import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { CredentialReadiness } from '../services/cloud/credentials/provider-configuration';

export type SettingsSectionId =
  | 'account'
  | 'billing'
  | 'api-keys'
  | 'models'
  | 'preferences'
  | 'appearance'
  | 'shortcuts'
  | 'code-backup'
  | 'integrations'
  | 'archived-chats'
  | 'diagnostics';

/** A request to connect the user's ChatGPT account again. Signing in starts as soon as the settings are open. */
export interface ReconnectRequest {
  /** A unique ID for each request, by which a new request can be told from the previous one. */
  id: number;
  onHandled(): void;
}

export interface SettingsPageProps {
  section: SettingsSectionId;
  onSectionChange(section: SettingsSectionId): void;
  /** The element in the sidebar that will contain the list of sections. Null until it exists. */
  navigationPlace: HTMLElement | null;
  onBackToChat(): void;
  reconnectRequest: ReconnectRequest | null;
  availableProviders: ProviderAvailability;
  /** Whether the providers and models couldn't be loaded. The page keeps trying to load them. */
  haveProvidersFailed: boolean;
  /** Null until it is loaded. */
  readiness: CredentialReadiness | null;
  /** Loads the available providers and models again after API keys or connected accounts have changed. */
  onCredentialStateChanged(): Promise<unknown>;
  /** Called after chats were unarchived. */
  onConversationsChanged(): void;
}
