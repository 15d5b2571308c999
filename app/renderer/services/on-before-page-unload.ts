/** The last events of a page during which it can still send messages to the main process. */
const UNLOAD_EVENTS = ['beforeunload', 'pagehide'] as const;

/**
 * Calls a function before the window closes or the page reloads, until the returned function is called. Before the
 * window closes, the application waits briefly for the callback's promise. The callback may run several times, and also
 * if the page stays open after all.
 */
export function onBeforePageUnload(callback: () => unknown): () => void {
  const stop = window.DesktopBridge?.onBeforeClose(callback);
  for (const event of UNLOAD_EVENTS) window.addEventListener(event, callback);
  return () => {
    stop?.();
    for (const event of UNLOAD_EVENTS) window.removeEventListener(event, callback);
  };
}
