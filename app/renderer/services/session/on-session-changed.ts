import { getSignInApi } from '../platform/main-process';

/**
 * Calls the listener only if the session has really changed. The main process also reports the session whenever a token
 * is requested, and a listener that requests a token would otherwise cause an endless loop.
 */
export function onSessionChanged(listener: () => void): () => void {
  let lastSnapshot = '';
  const unsubscribe = getSignInApi()?.onSessionChanged((snapshot) => {
    const serialized = JSON.stringify(snapshot);
    if (serialized === lastSnapshot) return;
    lastSnapshot = serialized;
    listener();
  });
  return () => unsubscribe?.();
}
