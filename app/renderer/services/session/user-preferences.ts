import type { ModelSelection } from '../../../shared/model-selection';

/** What an account has chosen for its new work, kept by the cloud service. */
export interface UserPreferences {
  default_model_selection: ModelSelection;
  default_coding_agent: 'claude' | 'codex';
  /** Whether managed credits may be spent; null where nobody has chosen. */
  wallet_enabled: boolean | null;
  onboarding_completed: boolean;
  work_profile: unknown;
  goal: unknown;
  /** By model id, what the user has switched on or off. */
  model_overrides?: Record<string, boolean>;
  /** What the service makes of the overrides; absent where it knows no such choice. */
  readonly enabled_model_ids?: string[];
  default_funding_mode?: string;
}

export interface UserPreferencesResponse {
  preferences: UserPreferences;
  /** False where these are the service's own defaults. */
  is_persisted: boolean;
  /** The service could not be reached: this is what it told the last time. */
  isSavedCopy?: boolean;
}

export interface UserPreferencesState {
  preferences: UserPreferences;
  isPersisted: boolean;
  /** As the service told them the last time, as it could not be reached. */
  isSavedCopy: boolean;
  /** A load that somebody waits for, or a save, is running. */
  isLoading: boolean;
  /** A load has ended, well or not. */
  hasResolved: boolean;
  /** Why the service's set could not be loaded. */
  error: string | null;
  /** The service has not told its set: these are defaults for this session. */
  isUsingFallback: boolean;
  refreshPreferences(options?: { background?: boolean }): Promise<UserPreferencesResponse>;
  /** Rejects, and changes nothing, when they could not be saved. */
  savePreferences(changes: Partial<UserPreferences>): Promise<UserPreferencesResponse>;
}
