import { getSignInApi } from '../platform/main-process';
import { authSession } from './auth-session';
import { recoverAuthSession } from './session-recovery';

const FIRST_RETRY_MS = 2000;
const MAX_RETRY_MS = 60_000;
const CHECK_INTERVAL_MS = 300_000;

/**
 * Calls the listener when the user returns to the window, or when the network is available again. The session may have
 * expired by then.
 */
function onWake(listener: () => void): () => void {
  const onVisibility = () => {
    if (document.visibilityState === 'visible') listener();
  };
  window.addEventListener('focus', listener);
  window.addEventListener('online', listener);
  document.addEventListener('visibilitychange', onVisibility);
  return () => {
    window.removeEventListener('focus', listener);
    window.removeEventListener('online', listener);
    document.removeEventListener('visibilitychange', onVisibility);
  };
}

let isResuming = false;

/** Tells the main process that the user has returned, so that it renews the session if necessary. */
async function resumeDesktopSession(): Promise<void> {
  const auth = getSignInApi();
  if (!auth || isResuming) return;
  isResuming = true;
  try {
    authSession.applyDesktopSessionSnapshot(await auth.resumeSession());
  } catch (error) {
    console.warn('[auth] desktop resume signal failed', error);
  } finally {
    isResuming = false;
  }
}

let recovery: Promise<void> | null = null;

function recoverOnce(): Promise<void> {
  recovery ??= recoverAuthSession().finally(() => {
    recovery = null;
  });
  return recovery;
}

function checkSession(): void {
  const { status, user } = authSession.getState();
  const isValid = status === 'authenticated' && user?.id && authSession.isAccessTokenFresh();
  if (!isValid) void recoverOnce();
}

/**
 * While it is unknown whether a user is signed in, tries to find out, with increasing delays. Returns a function that
 * stops this.
 */
function retryWhileUnknown(): () => void {
  let isActive = true;
  let timer: ReturnType<typeof setTimeout>;
  const schedule = (delayMs: number) => {
    timer = setTimeout(async () => {
      await recoverOnce();
      if (isActive && authSession.getState().status === 'unknown') {
        schedule(Math.min(delayMs * 2, MAX_RETRY_MS));
      }
    }, delayMs);
  };
  schedule(FIRST_RETRY_MS);
  return () => {
    isActive = false;
    clearTimeout(timer);
  };
}

function checkRegularly(): () => void {
  const interval = setInterval(checkSession, CHECK_INTERVAL_MS);
  return () => clearInterval(interval);
}

/**
 * Keeps the current session valid until the returned function is called. Must be called again after each change of the
 * session.
 */
export function keepSessionAlive(): () => void {
  const { status } = authSession.getState();
  if (status === 'unauthenticated' || status === 'reauthentication_required') return () => {};
  if (getSignInApi()?.resumeSession) return onWake(resumeDesktopSession);
  const stops = [
    onWake(checkSession),
    status === 'unknown' ? retryWhileUnknown() : checkRegularly(),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
