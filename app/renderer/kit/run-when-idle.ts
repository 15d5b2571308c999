const waiting = new Set<() => void>();
const MAX_WAIT_MS = 2000;

// Requests idle time with a timeout, after which the work runs anyway. While the browser draws no frames, such as in a
// hidden window, it never reports idle time.
const requestIdleTime = (work: () => void) =>
  globalThis.requestIdleCallback?.(work, { timeout: MAX_WAIT_MS }) ?? setTimeout(work);

function runNext(): void {
  const [work] = waiting;
  if (!work) return;
  waiting.delete(work);
  try {
    work();
  } finally {
    if (waiting.size > 0) requestIdleTime(runNext);
  }
}

/**
 * Runs a function when the page is idle. If several functions are waiting, runs them one at a time. Returns a function
 * that cancels the call.
 */
export function runWhenIdle(work: () => void): () => void {
  if (waiting.size === 0) requestIdleTime(runNext);
  waiting.add(work);
  return () => void waiting.delete(work);
}
