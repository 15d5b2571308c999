/** What the main process is told any later is lost when the page loads again. */
const ENDS = ['beforeunload', 'pagehide'] as const;

/**
 * Runs when the page is about to go: the application waits a moment for what it answers, and a
 * browser for nothing. It may run more than once, and also when the page stays after all.
 */
export function beforeLeaving(end: () => unknown): () => void {
  const stop = window.DesktopBridge?.onBeforeClose(end);
  for (const event of ENDS) window.addEventListener(event, end);
  return () => {
    stop?.();
    for (const event of ENDS) window.removeEventListener(event, end);
  };
}
