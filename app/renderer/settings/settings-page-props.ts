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

/** The user wants ChatGPT connected anew: the settings begin with that. */
export interface ReconnectRequest {
  /** Another number is another request. */
  id: number;
  onHandled(): void;
}

export interface SettingsPageProps {
  section: SettingsSectionId;
  onSectionChange(section: SettingsSectionId): void;
  /** The place in the sidebar for the list of sections; null until it is there. */
  navigationPlace: HTMLElement | null;
  onBackToChat(): void;
  reconnectRequest: ReconnectRequest | null;
  availableProviders: ProviderAvailability;
  /** Null until it is loaded. */
  readiness: CredentialReadiness | null;
  /** Reads anew with what the user can work, after keys or connected accounts have changed. */
  onCredentialStateChanged(): Promise<unknown>;
  /** Chats were brought back. */
  onConversationsChanged(): void;
}
