import { useEffect, useRef } from 'react';
import type { CredentialReadiness } from '../cloud/credentials/provider-configuration';
import type { UserPreferencesState } from '../session/user-preferences';
import {
  getDefaultsForNewCodexSubscription,
  isCodexSubscriptionConnected,
} from './initial-preferences';

/**
 * When the user connects a subscription for Codex, makes Codex the default agent. The user can still choose another
 * agent later.
 */
export function useMakeCodexDefaultWhenConnected(
  credentialReadiness: CredentialReadiness | null,
  preferences: UserPreferencesState,
): void {
  const lastSeen = useRef<CredentialReadiness | null>(null);
  // Runs once for each value of `credentialReadiness`, after the preferences have loaded.
  useEffect(() => {
    const previousReadiness = lastSeen.current;
    const isNew = credentialReadiness !== previousReadiness;
    if (!credentialReadiness || !isNew || preferences.isUsingFallback) return;
    lastSeen.current = credentialReadiness;
    const wasConnected = previousReadiness && isCodexSubscriptionConnected(previousReadiness);
    const changes = getDefaultsForNewCodexSubscription(
      credentialReadiness,
      preferences,
      wasConnected,
    );
    if (changes) preferences.savePreferences(changes).catch(() => {});
  });
}
