import type { CreditWallet } from '../cloud/credentials/credits';
import {
  type CredentialReadiness,
  hasValidApiKey,
} from '../cloud/credentials/provider-configuration';
import type { UserPreferences, UserPreferencesState } from '../session/user-preferences';

/** Determines an account's default settings, depending on which AI providers it can use. */

export const isCodexSubscriptionConnected = ({ machine }: CredentialReadiness): boolean =>
  machine?.codex?.subscription_connected === true;

/**
 * Returns the settings that make Codex the default agent after the user has connected a Codex subscription. Returns
 * null if the user may already have chosen another agent.
 */
export function getDefaultsForNewCodexSubscription(
  readiness: CredentialReadiness,
  { preferences, isPersisted }: Pick<UserPreferencesState, 'preferences' | 'isPersisted'>,
  wasConnected: boolean | null,
): Partial<UserPreferences> | null {
  const isConnected = isCodexSubscriptionConnected(readiness);
  const canReplaceAgent = !isPersisted || wasConnected === false;
  const isAlreadyDefault = preferences.default_coding_agent === 'codex';
  if (!isConnected || !canReplaceAgent || isAlreadyDefault) return null;
  return {
    // Saves the current model as well, so that it remains the default.
    default_model_selection: preferences.default_model_selection,
    default_coding_agent: 'codex',
  };
}

/**
 * Returns whether the included credits should become the default. This is the case for a new account without an API key
 * or a subscription.
 */
export function shouldDefaultToIncludedCredits(
  readiness: CredentialReadiness,
  { default_funding_mode }: Pick<UserPreferences, 'default_funding_mode'>,
): boolean {
  const isUsable =
    hasValidApiKey(readiness) ||
    isCodexSubscriptionConnected(readiness) ||
    readiness.machine?.claude?.valid === true;
  return !readiness.onboarding_complete && !isUsable && default_funding_mode !== 'managed';
}

/**
 * Returns the settings that make the included credits pay for prompts by default. If any of these credits are left, the
 * settings also select a chat model that the credits can pay for.
 */
export function getDefaultsForIncludedCredits(
  { model_catalog }: CredentialReadiness,
  credits: CreditWallet | null,
): Partial<UserPreferences> {
  const hasCapacity = credits?.stale === false && credits.included_usage?.has_capacity === true;
  const model = hasCapacity
    ? model_catalog.find(
        (entry) =>
          entry.user_selectable !== false &&
          entry.is_ai !== false &&
          entry.capabilities?.includes('chat') &&
          credits.included_models?.includes(entry.model_id),
      )
    : undefined;
  return {
    default_funding_mode: 'managed',
    ...(model && { default_model_selection: model.model_selection }),
  };
}
