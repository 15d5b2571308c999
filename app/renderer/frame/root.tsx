/*
 * Builds the outermost layers of the interface, from error handling and theme through the session
 * to the gates that must open before the application's screens appear. The screens are already
 * being loaded while the gates are still closed.
 */
import { lazy, type ReactNode, Suspense, use } from 'react';
import { DesktopSetupGate } from '../account/desktop-setup/desktop-setup-gate';
import { UserPreferencesScope } from '../account/preferences/user-preferences';
import { ReadinessGate } from '../account/readiness-gate';
import { AppLoader, ThemeRoot } from '../kit';
import { AccountQueryClientProvider } from '../services/cloud/account-query-client';
import { loadUnsentTexts } from '../services/kept-texts/texts-of-account';
import { setThemeSource } from '../services/platform/main-process';
import { PlatformProvider } from '../services/platform/platform-provider';
import { AuthProvider, useAuth } from '../services/session/auth-provider';
import { AuthGate } from '../sign-in/auth-gate';
import { RecoveryBoundary } from './recovery-boundary';

/**
 * Loads the application's screens immediately, but as a separate file, so that the first paint doesn't wait for them.
 */
const app = import('./app');
/**
 * `lazy` expects a default export, so the named one is wrapped. The promise is the one started
 * above, so nothing is loaded a second time.
 */
const App = lazy(async () => ({ default: (await app).App }));

/**
 * Must be inside `AuthProvider`, as it ties the query client to the signed-in user, or to null if
 * there is none.
 */
function AccountScope({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  return (
    <AccountQueryClientProvider accountId={user?.id ?? null}>{children}</AccountQueryClientProvider>
  );
}

/** Doesn't render its children until the user's unsent texts are loaded. */
function KeptTextsGate({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  // Unlike other hooks, `use` may be called conditionally. It suspends up to the nearest
  // `Suspense`, and a failed load goes to the error boundary. The promise must stay the same
  // between renders, or the gate would keep suspending.
  if (user) use(loadUnsentTexts(user.id));
  return children;
}

/**
 * The order matters: whatever calls `useAuth` sits below `AuthProvider`, and `KeptTextsGate` sits
 * below `Suspense`, which shows the loader for both the texts and the screens.
 */
export function AppRoot() {
  return (
    <RecoveryBoundary>
      <ThemeRoot onModeChange={setThemeSource}>
        <AuthProvider>
          <AccountScope>
            <UserPreferencesScope>
              <PlatformProvider>
                <AuthGate>
                  <ReadinessGate>
                    <DesktopSetupGate>
                      <Suspense fallback={<AppLoader />}>
                        <KeptTextsGate>
                          <App />
                        </KeptTextsGate>
                      </Suspense>
                    </DesktopSetupGate>
                  </ReadinessGate>
                </AuthGate>
              </PlatformProvider>
            </UserPreferencesScope>
          </AccountScope>
        </AuthProvider>
      </ThemeRoot>
    </RecoveryBoundary>
  );
}
