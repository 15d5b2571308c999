import { getSignInApi } from '../platform/main-process';

/**
 * Calls the listener after each change of the session. Ignores reports of the main process without a change, which
 * arrive whenever a token is requested. Otherwise, a listener that requests a token would cause an endless loop.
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
