import { useEffect, useRef } from 'react';
import { cloudApi } from '../cloud/cloud-api';
import type { CredentialReadiness } from '../cloud/credentials/provider-configuration';
import type { UserPreferencesState } from '../session/user-preferences';
import {
  getDefaultsForIncludedCredits,
  shouldDefaultToIncludedCredits,
} from './initial-preferences';

/**
 * For a new account without its own AI provider, selects the included credits as the default. Does so only once,
 * because the user may change that.
 */
export function useDefaultToIncludedAiCredits(
  credentialReadiness: CredentialReadiness | null,
  { preferences, isUsingFallback, savePreferences }: UserPreferencesState,
): void {
  const isDone = useRef(false);
  useEffect(() => {
    if (isDone.current || !credentialReadiness || isUsingFallback) return;
    if (!shouldDefaultToIncludedCredits(credentialReadiness, preferences)) return;
    isDone.current = true;
    void cloudApi
      .getManagedInferenceCredits(true)
      .catch(() => null)
      .then((credits) =>
        savePreferences(getDefaultsForIncludedCredits(credentialReadiness, credits)),
      )
      .catch(() => {});
  });
}
