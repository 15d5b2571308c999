import { useEffect, useRef } from 'react';
import { cloudApi } from '../cloud/cloud-api';
import type { CredentialReadiness } from '../cloud/credentials/provider-configuration';
import type { UserPreferencesState } from '../session/user-preferences';
import {
  getDefaultsForIncludedCredits,
  shouldDefaultToIncludedCredits,
} from './initial-preferences';

/** Makes the included credits the default for an account without credentials of its own. Does this only once. */
export function useIncludedCreditsDefault(
  readiness: CredentialReadiness | null,
  { preferences, isUsingFallback, savePreferences }: UserPreferencesState,
): void {
  const isDone = useRef(false);
  useEffect(() => {
    if (isDone.current || !readiness || isUsingFallback) return;
    if (!shouldDefaultToIncludedCredits(readiness, preferences)) return;
    isDone.current = true;
    void cloudApi
      .getManagedInferenceCredits(true)
      .catch(() => null)
      .then((credits) => savePreferences(getDefaultsForIncludedCredits(readiness, credits)))
      .catch(() => {});
  });
}
