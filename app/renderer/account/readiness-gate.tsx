import { type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { AppLoader, ErrorBanner } from '../kit';
import { isInviteRoute, subscribeToNavigation } from '../services/navigation/route-history';
import { isDesktopApplication } from '../services/platform/main-process';
import { useDeepLinkNavigation } from '../services/readiness/use-deep-link-navigation';
import { useDefaultToIncludedAiCredits } from '../services/readiness/use-included-credits';
import { useRegisterProjectFolders } from '../services/readiness/use-register-project-folders';
import { useMakeCodexDefaultWhenConnected } from '../services/readiness/use-subscription-agent';
import { hideSupportLauncher } from '../services/support-chat/support-chat';
import { useUserPreferences } from './preferences/user-preferences';
import { useProviderConfig } from './use-provider-config';

/**
 * Loads which providers and models are available, and sets the account's initial preferences. The desktop app and
 * invitation pages are shown immediately. In a browser, all other pages wait until the models are known.
 */
export function ReadinessGate({ children }: { children: ReactNode }) {
  const preferences = useUserPreferences();
  const { readiness, isLoading, error, refreshCredentialState } = useProviderConfig();
  useMakeCodexDefaultWhenConnected(readiness, preferences);
  useDefaultToIncludedAiCredits(readiness, preferences);
  useRegisterProjectFolders();
  useDeepLinkNavigation();
  const isInvite = useSyncExternalStore(subscribeToNavigation, isInviteRoute);
  const hasInterface = readiness !== null || isInvite;
  useEffect(() => (hasInterface ? hideSupportLauncher() : undefined), [hasInterface]);

  if (isDesktopApplication() || readiness || isInvite) return children;
  if (isLoading) return <AppLoader />;
  return (
    <ErrorBanner
      title={error?.message || "Couldn't reach the Vostrel backend."}
      action={{ label: 'Retry', onClick: () => void refreshCredentialState() }}
    />
  );
}
