import type { CreditWallet } from '../cloud/credentials/credits';
import {
  type CredentialReadiness,
  hasWorkingKey,
} from '../cloud/credentials/provider-configuration';
import type { UserPreferences, UserPreferencesState } from '../session/user-preferences';

/** Which defaults an account gets from the credentials that it has. */

export const isSubscriptionConnected = ({ machine }: CredentialReadiness): boolean =>
  machine?.codex?.subscription_connected === true;

/** A subscription that is new to us makes its agent the default; a later choice of the user stays. */
export function codingAgentToAdopt(
  readiness: CredentialReadiness,
  { preferences, isPersisted }: Pick<UserPreferencesState, 'preferences' | 'isPersisted'>,
  wasConnected: boolean | null,
): Partial<UserPreferences> | null {
  const isNew = !isPersisted || wasConnected === false;
  if (!isSubscriptionConnected(readiness) || preferences.default_coding_agent === 'codex') {
    return null;
  }
  return isNew
    ? {
        default_model_selection: preferences.default_model_selection,
        default_coding_agent: 'codex',
      }
    : null;
}

/** Without credentials of one's own, work can only begin on the included ones. */
export function needsIncludedCredits(
  readiness: CredentialReadiness,
  { default_funding_mode }: Pick<UserPreferences, 'default_funding_mode'>,
): boolean {
  const isUsable =
    hasWorkingKey(readiness) ||
    isSubscriptionConnected(readiness) ||
    readiness.machine?.claude?.valid === true;
  return !readiness.onboarding_complete && !isUsable && default_funding_mode !== 'managed';
}

export function includedCreditsDefaults(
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
