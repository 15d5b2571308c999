import type { ReactNode } from 'react';
import { DesktopSetupGate } from '../account/desktop-setup/desktop-setup-gate';
import { ReadinessGate } from '../account/readiness-gate';
import { ThemeRoot } from '../kit';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { PlatformProvider } from '../services/platform/platform-provider';
import { AuthProvider, useAuth } from '../services/session/auth-provider';
import { AuthGate } from '../sign-in/auth-gate';
import { App } from './app';
import { RecoveryBoundary } from './recovery-boundary';

function AccountScope({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  return (
    <AccountQueryClientProvider accountId={user?.id ?? null}>{children}</AccountQueryClientProvider>
  );
}

export function Root() {
  return (
    <RecoveryBoundary>
      <ThemeRoot>
        <AuthProvider>
          <AccountScope>
            <PlatformProvider>
              <AuthGate>
                <ReadinessGate>
                  <DesktopSetupGate>
                    <App />
                  </DesktopSetupGate>
                </ReadinessGate>
              </AuthGate>
            </PlatformProvider>
          </AccountScope>
        </AuthProvider>
      </ThemeRoot>
    </RecoveryBoundary>
  );
}
