/** The last events of a page during which it can still send messages to the main process. */
const UNLOAD_EVENTS = ['beforeunload', 'pagehide'] as const;

/**
 * Calls a function before the window closes or the page reloads. The application waits briefly for the returned promise
 * before it closes the window, but not before a reload. The function may be called several times, and also if the page
 * stays open after all. Returns a function that unregisters the callback.
 */
export function onBeforePageUnload(callback: () => unknown): () => void {
  const stop = window.DesktopBridge?.onBeforeClose(callback);
  for (const event of UNLOAD_EVENTS) window.addEventListener(event, callback);
  return () => {
    stop?.();
    for (const event of UNLOAD_EVENTS) window.removeEventListener(event, callback);
  };
}
