/*
 * Loads the account's readiness, saves preferences that follow from it, and decides whether the
 * children, a loader or an error with a retry button is shown. The result also goes to the hook
 * for included credits.
 */
import {
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { cloudApi } from '../cloud/cloud-api';
import type { CredentialReadiness } from '../cloud/credentials/provider-configuration';
import { AppLoader, ErrorBanner } from '../kit';
import { isInviteRoute, subscribeToNavigation } from '../navigation/route-history';
import { type AccountPreferences, useAccountPreferences } from './account-preferences';
import { codingAgentToAdopt, isSubscriptionConnected } from './first-defaults';
import { useDesktopLinks } from './use-desktop-links';
import { useIncludedCredits } from './use-included-credits';
import { useProjectFolders } from './use-project-folders';

function useReadiness(preferences: AccountPreferences) {
  const [readiness, setReadiness] = useState<CredentialReadiness | null>(null);
  const [isLoading, setIsLoading] = useState(true);
  const [error, setError] = useState<string | null>(null);
  // Null until the first load has succeeded, then the connection state found by the latest one.
  const wasConnected = useRef<boolean | null>(null);

  const adoptCodingAgent = useEffectEvent(async (loaded: CredentialReadiness) => {
    const changes = codingAgentToAdopt(loaded, preferences, wasConnected.current);
    // Updated only after the comparison above, which needs the previous value.
    wasConnected.current = isSubscriptionConnected(loaded);
    // A failed save is ignored, since otherwise it would reach the catch in `load` and count as a
    // failed load.
    if (changes) await preferences.savePreferences(changes).catch(() => {});
  });

  const load = useEffectEvent(async () => {
    setIsLoading(true);
    setError(null);
    try {
      const loaded = await cloudApi.getReadiness();
      await adoptCodingAgent(loaded);
      // Set after the preferences have been handled, so children that wait for readiness don't
      // appear before the save has settled.
      setReadiness(loaded);
    } catch (cause) {
      setError(cause instanceof Error ? cause.message : 'Failed to load readiness.');
    } finally {
      setIsLoading(false);
    }
  });

  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads again
  useEffect(() => void load(), [attempt]);

  // Raising the number, say from 0 to 1, runs the effect again.
  return { readiness, isLoading, error, retry: () => setAttempt(attempt + 1) };
}

/**
 * Looks at what the account can work with, and sets its first defaults. In the application the
 * interface never waits for that.
 */
export function ReadinessGate({ children }: { children: ReactNode }) {
  const preferences = useAccountPreferences();
  const { readiness, isLoading, error, retry } = useReadiness(preferences);
  // These hooks stand before the returns, so they run whichever of the views is shown.
  useIncludedCredits(readiness, preferences);
  useProjectFolders();
  useDesktopLinks();
  const isInvite = useSyncExternalStore(subscribeToNavigation, isInviteRoute);

  if (window.DesktopBridge || readiness || isInvite) return children;
  if (isLoading) return <AppLoader />;
  // Reached only when loading has ended without a result. An error with an empty message gets the
  // general title, which is why `||` is used.
  return (
    <ErrorBanner
      title={error || "Couldn't reach the Vostrel backend."}
      action={{ label: 'Retry', onClick: retry }}
    />
  );
}
