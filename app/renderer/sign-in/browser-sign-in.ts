/*
 * Tracks a sign-in from the click on a provider to either a notice or an error. Results arrive by
 * two routes: `start` waits only until the login has been started, and failures in the browser
 * come later through the bridge. Both use the same attempt number, so a late result can't
 * overwrite a newer one. Showing a failure from either route also discards the stored diagnostics
 * choice.
 */
import { useEffect, useRef, useState } from 'react';
import { withDeadline } from '../../../base/common/deadline';
import { type AuthErrorProvider, parseAuthLoginError } from '../../shared/auth-error';
import { formatAuthLoginError } from '../../shared/auth-login-error-message';
import { getSignInApi } from '../services/platform/main-process';
import { useAuth } from '../services/session/auth-provider';
import { platformCapabilities } from '../services/session/platform-capabilities';
import { clearPendingDiagnosticsOptIn } from './pending-diagnostics-opt-in';
import { readUrlLoginError } from './url-login-error';

interface SignInState {
  startingProvider: AuthErrorProvider | null;
  error: string | null;
  notice: string | null;
}

const BROWSER_OPEN_TIMEOUT_MS = 10_000;
const BROWSER_NOT_OPENED = 'Could not open the browser. Please try again.';
const CONTINUE_IN_BROWSER = 'Complete sign-in in your browser, then return to Vostrel.';

const IDLE: SignInState = { startingProvider: null, error: null, notice: null };

/**
 * Returns a function that signs the user in through the browser. Also returns the messages that describe the progress
 * of the sign-in.
 */
export function useSignInThroughBrowser() {
  const { startLogin } = useAuth();
  // The function form reads the error from the URL on mounting and not on each render.
  const [state, setState] = useState<SignInState>(() => ({ ...IDLE, error: readUrlLoginError() }));
  // The number of the latest attempt to sign in. Results of earlier attempts are ignored.
  const latestAttempt = useRef(0);

  const fail = (error: string) => {
    clearPendingDiagnosticsOptIn();
    setState({ ...IDLE, error });
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: must subscribe only once
  useEffect(
    () =>
      getSignInApi()?.onLoginError((error) => {
        // Outdates a `start` that is still waiting, so that its notice or timeout can't replace
        // this error.
        latestAttempt.current++;
        fail(formatAuthLoginError(parseAuthLoginError(error)));
      }),
    [],
  );

  const start = async (provider: AuthErrorProvider) => {
    const attempt = ++latestAttempt.current;
    setState({ ...IDLE, startingProvider: provider });
    try {
      await withDeadline(() => startLogin(provider), BROWSER_OPEN_TIMEOUT_MS, BROWSER_NOT_OPENED);
      // Signing in within the page involves no browser to return from. In that case there is no
      // notice, and `startingProvider` stays set.
      const isInPage = platformCapabilities().auth.inPageSignIn !== null;
      if (attempt === latestAttempt.current && !isInPage) {
        setState({ ...IDLE, notice: CONTINUE_IN_BROWSER });
      }
    } catch (error) {
      if (attempt === latestAttempt.current) {
        fail(error instanceof Error ? error.message : 'Failed to start login');
      }
    }
  };

  return { ...state, start };
}
