/**
 * Runs when the page is about to go: the application waits a moment for what it answers, and a
 * browser for nothing. It may run more than once.
 */
export function beforeLeaving(end: () => unknown): () => void {
  const stop = window.DesktopBridge?.onFarewell(end);
  window.addEventListener('pagehide', end);
  return () => {
    stop?.();
    window.removeEventListener('pagehide', end);
  };
}
