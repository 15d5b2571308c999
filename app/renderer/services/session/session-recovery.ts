import type { AuthUser } from '../../../shared/channels/auth';
import { getSignInApi } from '../platform/main-process';
import { isAuthRejection } from './api-error';
import { authApi } from './auth-api';
import { authSession } from './auth-session';

/**
 * If the service refused the session, ends it. After any other error, it is unknown whether the session is still valid.
 */
function handleSessionError(error: unknown): null {
  if (isAuthRejection(error)) authSession.clear();
  else authSession.markStatus('unknown');
  return null;
}

type SignInApi = NonNullable<ReturnType<typeof getSignInApi>>;

function markSessionUnknown(message: string, error: unknown): null {
  console.warn(message, error);
  authSession.markStatus('unknown');
  return null;
}

async function loadUser(): Promise<AuthUser | null> {
  try {
    const { user } = await authApi.me();
    authSession.updateUser(user);
    return user;
  } catch (error) {
    return handleSessionError(error);
  }
}

/**
 * Returns the token that the address contains after a sign-in in an ordinary browser, and removes it from the address.
 */
export function takeHashAccessToken(): { accessToken: string; expiresIn: number } | null {
  const { hash, pathname, search } = window.location;
  if (hash.length < 2) return null;
  const fragment = new URLSearchParams(hash.slice(1));
  const accessToken = fragment.get('access_token');
  const expiresIn = fragment.get('expires_in');
  if (!accessToken || !expiresIn) return null;
  window.history.replaceState(window.history.state, '', pathname + search);
  return { accessToken, expiresIn: Number(expiresIn) };
}

const UNKNOWN_USER: AuthUser = {
  id: '',
  primary_email: '',
  display_name: null,
  avatar_url: null,
  profession: null,
};

async function beginSession(accessToken: string, expiresIn: number): Promise<AuthUser | null> {
  // Stores the token first, because the request for the profile needs it.
  authSession.setSession(UNKNOWN_USER, accessToken, expiresIn);
  try {
    const { user } = await authApi.me();
    authSession.setSession(user, accessToken, expiresIn);
    return user;
  } catch (error) {
    return handleSessionError(error);
  }
}

/** Determines at startup which user is signed in. */
export async function bootstrapAuthSession(): Promise<AuthUser | null> {
  const auth = getSignInApi();
  if (auth?.bootstrapSession) {
    try {
      const snapshot = await auth.bootstrapSession();
      authSession.applyDesktopSessionSnapshot(snapshot);
      return snapshot.user;
    } catch (error) {
      return markSessionUnknown('[auth] desktop session bootstrap unavailable', error);
    }
  }
  // In an ordinary browser, the URL contains a token right after signing in. If it has none, the last session is
  // renewed instead.
  const tokenFromUrl = takeHashAccessToken();
  if (tokenFromUrl) return beginSession(tokenFromUrl.accessToken, tokenFromUrl.expiresIn);
  try {
    const token = await authSession.refresh();
    return token ? await loadUser() : null;
  } catch (error) {
    return markSessionUnknown('[auth] silent session recovery unavailable', error);
  }
}

/** Restores a session that the application's main process manages. */
async function recoverDesktopSession(auth: SignInApi, force: boolean): Promise<void> {
  try {
    const snapshot = await (force ? auth.retrySession() : auth.acquireAccessToken());
    authSession.applyDesktopSessionSnapshot(snapshot);
  } catch (error) {
    markSessionUnknown('[auth] desktop session recovery unavailable', error);
  }
}

/**
 * If it is unknown whether a user is signed in, tries to find out. With `force`, does so even if the next attempt is
 * planned for later.
 */
export async function recoverAuthSession(force = false): Promise<void> {
  const auth = getSignInApi();
  if (auth?.acquireAccessToken) {
    await recoverDesktopSession(auth, force);
    return;
  }

  let token = authSession.getAccessToken();
  if (!authSession.isAccessTokenFresh()) {
    try {
      token = await authSession.refresh(force ? { force, bypassBackoff: true } : {});
    } catch (error) {
      markSessionUnknown('[auth] session recovery unavailable', error);
      return;
    }
  }
  if (!token) {
    const isSignedOut = authSession.getLastRefreshState().status === 'no_session';
    if (isSignedOut) authSession.markStatus('unauthenticated');
  } else if (authSession.getState().user?.id) {
    authSession.markStatus('authenticated');
  } else {
    await loadUser();
  }
}
