import type { ReactNode } from 'react';
import { ReadinessGate } from '../account/readiness-gate';
import { ThemeRoot } from '../kit';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { AuthProvider, useAuth } from '../services/session/auth-provider';
import { AuthGate } from '../sign-in/auth-gate';
import { SignedInPage } from './signed-in-page';

function AccountScope({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  return (
    <AccountQueryClientProvider accountId={user?.id ?? null}>{children}</AccountQueryClientProvider>
  );
}

export function Root() {
  return (
    <ThemeRoot>
      <AuthProvider>
        <AccountScope>
          <AuthGate>
            <ReadinessGate>
              <SignedInPage />
            </ReadinessGate>
          </AuthGate>
        </AccountScope>
      </AuthProvider>
    </ThemeRoot>
  );
}
