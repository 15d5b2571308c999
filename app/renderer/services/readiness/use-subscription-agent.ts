import { useEffect, useRef } from 'react';
import type { CredentialReadiness } from '../cloud/credentials/provider-configuration';
import type { UserPreferencesState } from '../session/user-preferences';
import { codingAgentToAdopt, isSubscriptionConnected } from './first-defaults';

/** Makes a subscription's agent the default; each load is looked at once, with the user's choice. */
export function useSubscriptionAgent(
  readiness: CredentialReadiness | null,
  preferences: UserPreferencesState,
): void {
  const lastSeen = useRef<CredentialReadiness | null>(null);
  useEffect(() => {
    const before = lastSeen.current;
    if (!readiness || readiness === before || preferences.isUsingFallback) return;
    lastSeen.current = readiness;
    const wasConnected = before && isSubscriptionConnected(before);
    const changes = codingAgentToAdopt(readiness, preferences, wasConnected);
    if (changes) preferences.savePreferences(changes).catch(() => {});
  });
}
