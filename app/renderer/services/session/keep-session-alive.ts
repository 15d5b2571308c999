import { desktopAuth } from '../platform/main-process';
import { authSession } from './auth-session';
import { recoverAuthSession } from './session-recovery';

const FIRST_RETRY_MS = 2000;
const LONGEST_RETRY_MS = 60_000;
const CHECK_EVERY_MS = 300_000;

/** The moments at which a session may have gone stale unseen. */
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

/** The main process renews by itself; it only has to hear that somebody is back. */
async function resumeDesktopSession(): Promise<void> {
  const auth = desktopAuth();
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
  const isSound = status === 'authenticated' && user?.id && authSession.isAccessTokenFresh();
  if (!isSound) void recoverOnce();
}

/** Tries again, ever more patiently, until it is known who is signed in. */
function retryWhileUnknown(): () => void {
  let isArmed = true;
  let timer: ReturnType<typeof setTimeout>;
  const schedule = (delayMs: number) => {
    timer = setTimeout(async () => {
      await recoverOnce();
      if (isArmed && authSession.getState().status === 'unknown') {
        schedule(Math.min(delayMs * 2, LONGEST_RETRY_MS));
      }
    }, delayMs);
  };
  schedule(FIRST_RETRY_MS);
  return () => {
    isArmed = false;
    clearTimeout(timer);
  };
}

function checkRegularly(): () => void {
  const interval = setInterval(checkSession, CHECK_EVERY_MS);
  return () => clearInterval(interval);
}

/** Keeps the present session usable; to be ended, and begun anew, with each change of it. */
export function keepSessionAlive(): () => void {
  const { status } = authSession.getState();
  if (status === 'unauthenticated' || status === 'reauthentication_required') return () => {};
  if (desktopAuth()?.resumeSession) return onWake(resumeDesktopSession);
  const stops = [
    onWake(checkSession),
    status === 'unknown' ? retryWhileUnknown() : checkRegularly(),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
