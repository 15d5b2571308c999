/** The last events of a page during which it can still send messages to the main process. */
const UNLOAD_EVENTS = ['beforeunload', 'pagehide'] as const;

/**
 * Calls a function when the window is about to close, or the page to reload. Before closing, the application waits
 * briefly for the returned promise; before a reload, it doesn't. May call the function more than once, and also if the
 * page stays open after all. Returns a function that unregisters the callback.
 */
export function onBeforePageUnload(callback: () => unknown): () => void {
  const stop = window.DesktopBridge?.onBeforeClose(callback);
  for (const event of UNLOAD_EVENTS) window.addEventListener(event, callback);
  return () => {
    stop?.();
    for (const event of UNLOAD_EVENTS) window.removeEventListener(event, callback);
  };
}
