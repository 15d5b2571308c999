/** The last events of a page during which it can still send messages to the main process. */
const UNLOAD_EVENTS = ['beforeunload', 'pagehide'] as const;

/**
 * Calls `callback` before the window closes or the page reloads. If `callback` returns a promise, the application waits
 * for it briefly before closing. `callback` may be called several times, because the closing or reloading can still be
 * canceled. Returns a function that unregisters `callback`.
 */
export function onBeforePageUnload(callback: () => unknown): () => void {
  const stop = window.DesktopBridge?.onBeforeClose(callback);
  for (const event of UNLOAD_EVENTS) window.addEventListener(event, callback);
  return () => {
    stop?.();
    for (const event of UNLOAD_EVENTS) window.removeEventListener(event, callback);
  };
}
