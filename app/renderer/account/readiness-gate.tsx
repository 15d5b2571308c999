import { type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { AppLoader, ErrorBanner } from '../kit';
import { isInviteRoute, subscribeToNavigation } from '../services/navigation/route-history';
import { isInApplication } from '../services/platform/main-process';
import { useDesktopLinks } from '../services/readiness/use-desktop-links';
import { useIncludedCredits } from '../services/readiness/use-included-credits';
import { useProjectFolders } from '../services/readiness/use-project-folders';
import { useSubscriptionAgent } from '../services/readiness/use-subscription-agent';
import { hideSupportLauncher } from '../services/support-chat/support-chat';
import { useUserPreferences } from './preferences/user-preferences';
import { useProviderConfig } from './use-provider-config';

/**
 * Loads which providers and models are available, and sets the account's initial preferences. In a browser, the
 * application is shown after that; in the desktop app, it is shown immediately.
 */
export function ReadinessGate({ children }: { children: ReactNode }) {
  const preferences = useUserPreferences();
  const { readiness, isLoading, error, refreshCredentialState } = useProviderConfig();
  useSubscriptionAgent(readiness, preferences);
  useIncludedCredits(readiness, preferences);
  useProjectFolders();
  useDesktopLinks();
  const isInvite = useSyncExternalStore(subscribeToNavigation, isInviteRoute);
  const hasInterface = readiness !== null || isInvite;
  useEffect(() => (hasInterface ? hideSupportLauncher() : undefined), [hasInterface]);

  if (isInApplication() || readiness || isInvite) return children;
  if (isLoading) return <AppLoader />;
  return (
    <ErrorBanner
      title={error?.message || "Couldn't reach the Vostrel backend."}
      action={{ label: 'Retry', onClick: () => void refreshCredentialState() }}
    />
  );
}
