import { getSignInApi } from '../platform/main-process';

/**
 * Calls the listener after each change of the session. The main process also reports the session whenever a token is
 * requested. Such reports are ignored if nothing has changed, so that a listener that requests a token doesn't cause an
 * endless loop.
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
