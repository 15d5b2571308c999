import { useEffect, useRef } from 'react';
import type { CredentialReadiness } from '../cloud/credentials/provider-configuration';
import type { UserPreferencesState } from '../session/user-preferences';
import { codingAgentToAdopt, isSubscriptionConnected } from './first-defaults';

/**
 * Makes Codex the default agent after the user has connected a subscription for it. The user can choose another agent
 * afterwards.
 */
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
