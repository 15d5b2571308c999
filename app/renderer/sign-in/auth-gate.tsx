/*
 * Picks the loader, the recovery screen, the login page or the application from the auth status
 * and from how long that status has been unknown. Two timers run side by side during that time:
 * after one second the loader changes its look, and after eight the recovery screen replaces it.
 * Once the user is authenticated, the diagnostics choice made during sign-in is applied.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { AppLoader } from '../kit';
import { useAuth } from '../services/session/auth-provider';
import type { AuthStatus } from '../services/session/auth-session';
import { errorForLog, logStructured } from '../services/session/structured-log';
import { LoginPage } from './login-page';
import { applyPendingDiagnosticsOptIn } from './pending-diagnostics-opt-in';
import { SessionUnavailableScreen } from './session-unavailable-screen';

type AuthScreen = 'splash' | 'recovery' | 'login' | 'app';

/** The delay before a loading indicator is shown. */
const LOADER_AFTER_MS = 1000;
const RECOVERY_AFTER_MS = 8000;

export function getScreenForAuthStatus(
  status: AuthStatus,
  hasStatusCheckTimedOut: boolean,
): AuthScreen {
  if (status === 'unknown') return hasStatusCheckTimedOut ? 'recovery' : 'splash';
  // Any other known status leads to the login page, including one that requires the user to sign
  // in again.
  return status === 'authenticated' ? 'app' : 'login';
}

/**
 * Becomes true once the status has been unknown for the given time without a break.
 */
function useIsUnknownFor(milliseconds: number, status: AuthStatus): boolean {
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    if (status !== 'unknown') return;
    const timer = setTimeout(() => setIsLong(true), milliseconds);
    return () => {
      clearTimeout(timer);
      // Without this reset, the next unknown phase would start as if its time were already up.
      setIsLong(false);
    };
  }, [milliseconds, status]);
  return isLong;
}

/** Shows the application if the user is signed in, and otherwise the login page. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { status } = useAuth();
  const surface = getScreenForAuthStatus(status, useIsUnknownFor(RECOVERY_AFTER_MS, status));
  const isSlow = useIsUnknownFor(LOADER_AFTER_MS, status);

  useEffect(() => {
    logStructured('[auth-gate] Surface changed', { surface, status });
  }, [surface, status]);

  useEffect(() => {
    if (status !== 'authenticated') return;
    // A failure is only logged, so it doesn't keep the user out of the application.
    applyPendingDiagnosticsOptIn().catch((error) => {
      logStructured(
        '[auth-gate] Could not grant diagnostics consent from sign-in',
        { error: errorForLog(error) },
        'warn',
      );
    });
  }, [status]);

  switch (surface) {
    case 'splash':
      return <AppLoader authIntro={!isSlow} />;
    case 'recovery':
      return <SessionUnavailableScreen />;
    case 'login':
      return <LoginPage />;
    case 'app':
      return children;
  }
}
