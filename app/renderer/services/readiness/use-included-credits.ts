import { useEffect, useRef } from 'react';
import { cloudApi } from '../cloud/cloud-api';
import type { CredentialReadiness } from '../cloud/credentials/provider-configuration';
import type { UserPreferencesState } from '../session/user-preferences';
import {
  getDefaultsForIncludedCredits,
  shouldDefaultToIncludedCredits,
} from './initial-preferences';

/**
 * If a new account has no credentials of its own, makes the included credits its default. Does so only once, because
 * the user can change that.
 */
export function useSelectIncludedCreditsByDefault(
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
