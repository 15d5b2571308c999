import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { AppLoader, ErrorBanner } from '../kit';
import { cloudApi } from '../services/cloud/cloud-api';
import type { CredentialReadiness } from '../services/cloud/credentials/provider-configuration';
import { isInviteRoute, subscribeToNavigation } from '../services/navigation/route-history';
import { useAccountPreferences } from '../services/readiness/account-preferences';
import { useDesktopLinks } from '../services/readiness/use-desktop-links';
import { useIncludedCredits } from '../services/readiness/use-included-credits';
import { useProjectFolders } from '../services/readiness/use-project-folders';
import { useSubscriptionAgent } from '../services/readiness/use-subscription-agent';
import { useOnAuthRecovered } from '../services/session/on-auth-recovered';

function useReadiness() {
  const [readiness, setReadiness] = useState<CredentialReadiness | null>(null);
  const [isLoading, setIsLoading] = useState(true);
  const [error, setError] = useState<string | null>(null);

  const load = async () => {
    setIsLoading(true);
    setError(null);
    try {
      setReadiness(await cloudApi.getReadiness());
    } catch (cause) {
      setError(cause instanceof Error ? cause.message : 'Failed to load readiness.');
    } finally {
      setIsLoading(false);
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: loaded once, and again when asked
  useEffect(() => void load(), []);
  useOnAuthRecovered(() => {
    if (!readiness) void load();
  });

  return { readiness, isLoading, error, retry: () => void load() };
}

/**
 * Looks at what the account can work with, and sets its first defaults. In the application the
 * interface never waits for that.
 */
export function ReadinessGate({ children }: { children: ReactNode }) {
  const preferences = useAccountPreferences();
  const { readiness, isLoading, error, retry } = useReadiness();
  useSubscriptionAgent(readiness, preferences);
  useIncludedCredits(readiness, preferences);
  useProjectFolders();
  useDesktopLinks();
  const isInvite = useSyncExternalStore(subscribeToNavigation, isInviteRoute);

  if (window.DesktopBridge || readiness || isInvite) return children;
  if (isLoading) return <AppLoader />;
  return (
    <ErrorBanner
      title={error || "Couldn't reach the Vostrel backend."}
      action={{ label: 'Retry', onClick: retry }}
    />
  );
}
