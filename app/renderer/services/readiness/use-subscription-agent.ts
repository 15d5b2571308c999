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
  useEffect(() => {
    const before = lastSeen.current;
    if (!credentialReadiness || credentialReadiness === before || preferences.isUsingFallback)
      return;
    lastSeen.current = credentialReadiness;
    const wasConnected = before && isCodexSubscriptionConnected(before);
    const changes = getDefaultsForNewCodexSubscription(
      credentialReadiness,
      preferences,
      wasConnected,
    );
    if (changes) preferences.savePreferences(changes).catch(() => {});
  });
}
