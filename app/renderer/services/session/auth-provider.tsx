/*
 * Makes the session available to React components, together with the actions to sign in, retry and
 * sign out. Changes flow from the main process or the service into `authSession`, and from there
 * through a subscription into the provider's state and the context. Each action uses the main
 * process if it offers the matching function, and otherwise the service directly.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import type { AuthErrorProvider } from '../../../shared/auth-error';
import { getSignInApi } from '../platform/main-process';
import { authApi } from './auth-api';
import { type AuthState, authSession } from './auth-session';
import { keepSessionAlive } from './keep-session-alive';
import { bootstrapAuthSession, recoverAuthSession } from './session-recovery';
import { useReportUserToAnalyticsAndSupport } from './use-report-user-to-services';

const actions = {
  /**
   * Opens the sign-in page in the browser. When the user has signed in there, the desktop application is signed in
   * automatically.
   */
  async startLogin(provider: AuthErrorProvider): Promise<void> {
    const auth = getSignInApi();
    if (auth?.beginLogin) return auth.beginLogin(provider);
    // In a browser, the whole page leaves for the sign-in page, so the current place is sent
    // along: `/projects` with `?tab=1` gives `/projects?tab=1`.
    const { pathname, search } = window.location;
    const { authorization_url } = await authApi.startOAuth({
      provider,
      client_kind: 'web',
      return_to: (pathname || '/') + search,
    });
    window.location.assign(authorization_url);
  },

  async retryAuthentication(): Promise<void> {
    const auth = getSignInApi();
    if (auth?.retrySession) {
      authSession.applyDesktopSessionSnapshot(await auth.retrySession());
      return;
    }
    // Tells the listeners that the status is open again before the recovery starts, so that the
    // old status isn't shown meanwhile.
    authSession.markStatus('unknown');
    await recoverAuthSession(true);
  },

  async logout(): Promise<void> {
    const auth = getSignInApi();
    if (auth?.logout) {
      const snapshot = await auth.logout();
      authSession.applyDesktopSessionSnapshot(snapshot);
    } else {
      await authApi.logout();
    }
  },
};

export type Auth = AuthState & typeof actions;

const AuthContext = createContext<Auth | null>(null);

async function initializeSession(isMounted: () => boolean): Promise<void> {
  const user = await bootstrapAuthSession();
  const { status } = authSession.getLastRefreshState();
  // Decides on “unauthenticated” only if there is no session. After a transient failure the status
  // stays as it is, because the user may still be signed in.
  if (isMounted() && !user && status === 'no_session') authSession.markStatus('unauthenticated');
}

/** Copies the session from the main process, now and after each change. Returns a function that stops this. */
function followDesktopSession(): () => void {
  const auth = getSignInApi();
  if (!auth?.onSessionChanged) return () => {};
  let isFollowing = true;
  const apply = (snapshot: Parameters<typeof authSession.applyDesktopSessionSnapshot>[0]) => {
    // Unsubscribing can't stop a `getSession` call that is already under way, so its late answer
    // is dropped here.
    if (isFollowing) authSession.applyDesktopSessionSnapshot(snapshot);
  };
  // Subscribes before asking for the current session, so that no change in between is missed. If
  // `getSession` fails, the store waits for the next change.
  const unsubscribe = auth.onSessionChanged(apply);
  auth.getSession().then(apply, () => {});
  return () => {
    isFollowing = false;
    unsubscribe();
  };
}

/** Provides the session to all components, and keeps it alive. */
export function AuthProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState(authSession.getState);

  useEffect(() => {
    let isMounted = true;
    const unsubscribe = authSession.subscribe(setState);
    // The store may have changed between the first render and this effect, when nothing was
    // subscribed yet.
    setState(authSession.getState());
    void initializeSession(() => isMounted);
    const stopFollowing = followDesktopSession();
    return () => {
      isMounted = false;
      unsubscribe();
      stopFollowing();
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: must run again after each change of the session
  useEffect(() => keepSessionAlive(), [state.status, state.user]);

  useReportUserToAnalyticsAndSupport(state);

  // Keeps the same object until the state changes. A new one for each render would render all
  // users of the context again.
  const auth = useMemo(() => ({ ...state, ...actions }), [state]);
  return <AuthContext value={auth}>{children}</AuthContext>;
}

export function useAuth(): Auth {
  const auth = useContext(AuthContext);
  if (!auth) throw new Error('useAuth must be used inside AuthProvider');
  return auth;
}
