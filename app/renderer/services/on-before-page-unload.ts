/** The last events of a page during which it can still send messages to the main process. */
const UNLOAD_EVENTS = ['beforeunload', 'pagehide'] as const;

/**
 * Calls a function before the window closes or the page reloads. Before closing, the application waits briefly for the
 * promise that the function returns. The function may be called several times, and the page may stay open after all.
 * Returns a function that removes the callback.
 */
export function onBeforePageUnload(callback: () => unknown): () => void {
  const stop = window.DesktopBridge?.onBeforeClose(callback);
  for (const event of UNLOAD_EVENTS) window.addEventListener(event, callback);
  return () => {
    stop?.();
    for (const event of UNLOAD_EVENTS) window.removeEventListener(event, callback);
  };
}
