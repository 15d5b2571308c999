import { getSignInApi } from '../platform/main-process';

/**
 * Calls the listener after each change of the session. The main process also reports the session when somebody requests
 * a token, even if nothing has changed. Such reports are ignored, because a listener that requests a token would
 * otherwise cause an endless loop.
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
