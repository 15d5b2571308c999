import type { ModelSelection } from '../../../shared/model-selection';

/** An account's settings for new chats, stored by the cloud service. */
export interface UserPreferences {
  default_model_selection: ModelSelection;
  default_coding_agent: 'claude' | 'codex';
  /** Whether managed credits may be spent. Null if the user hasn't decided yet. */
  wallet_enabled: boolean | null;
  onboarding_completed: boolean;
  work_profile: unknown;
  goal: unknown;
  /** The models that the user has enabled or disabled, by model ID. */
  model_overrides?: Record<string, boolean>;
  /** The models that are enabled after applying the overrides. Missing if the service doesn't support overrides. */
  readonly enabled_model_ids?: string[];
  default_funding_mode?: string;
}

export interface UserPreferencesResponse {
  preferences: UserPreferences;
  /** False if the user hasn't changed any preference yet, so that these are the service's defaults. */
  is_persisted: boolean;
  /** Whether the service couldn't be reached, and these are the preferences that it returned last. */
  isSavedCopy?: boolean;
}

export interface UserPreferencesState {
  preferences: UserPreferences;
  isPersisted: boolean;
  /** Whether the service can't be reached, and these are the preferences that it returned last. */
  isSavedCopy: boolean;
  /** Whether the preferences are being saved or loaded. Stays false while they are refreshed in the background. */
  isLoading: boolean;
  /** Whether the first attempt to load the preferences has finished, successfully or not. */
  hasResolved: boolean;
  /** Why the preferences couldn't be loaded. */
  error: string | null;
  /** Whether these are temporary defaults, because the service hasn't returned any preferences yet. */
  isUsingFallback: boolean;
  refreshPreferences(options?: { background?: boolean }): Promise<UserPreferencesResponse>;
  /** Rejects and changes nothing if the preferences couldn't be saved. */
  savePreferences(changes: Partial<UserPreferences>): Promise<UserPreferencesResponse>;
}
