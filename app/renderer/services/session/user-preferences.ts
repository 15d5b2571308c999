import type { ModelSelection } from '../../../shared/model-selection';

/** An account's settings for new chats, stored by the cloud service. */
export interface UserPreferences {
  default_model_selection: ModelSelection;
  default_coding_agent: 'claude' | 'codex';
  /** Whether the user allows spending credits. Null if they haven't decided yet. */
  wallet_enabled: boolean | null;
  onboarding_completed: boolean;
  work_profile: unknown;
  goal: unknown;
  /** The models that the user has enabled or disabled, by model ID. */
  model_overrides?: Record<string, boolean>;
  readonly enabled_model_ids?: string[];
  default_funding_mode?: string;
}

export interface UserPreferencesResponse {
  preferences: UserPreferences;
  /** Whether the user has ever changed a preference. If not, these are the service's defaults. */
  is_persisted: boolean;
  isSavedCopy?: boolean;
}

export interface UserPreferencesState {
  preferences: UserPreferences;
  isPersisted: boolean;
  /** Whether these are the last known preferences, because the service can't be reached. */
  isSavedCopy: boolean;
  /** Whether the preferences are being saved or loaded. Refreshing them in the background doesn't count. */
  isLoading: boolean;
  /** Whether the first attempt to load the preferences has finished, successfully or not. */
  hasResolved: boolean;
  /** Why the preferences couldn't be loaded. */
  error: string | null;
  /** Whether the preferences are default values, because the service hasn't returned any yet. */
  isUsingFallback: boolean;
  refreshPreferences(options?: { background?: boolean }): Promise<UserPreferencesResponse>;
  /** If the preferences can't be saved, rejects and keeps the old ones. */
  savePreferences(changes: Partial<UserPreferences>): Promise<UserPreferencesResponse>;
}
