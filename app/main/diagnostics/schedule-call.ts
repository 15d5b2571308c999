/** The longest delay that Node.js supports. A timer with a longer delay would fire immediately. */
const LONGEST_DELAY_MS = 2 ** 31 - 1;

/**
 * Calls a function at the given time, even if that is further away than the longest timer delay. Returns a function
 * that cancels the call.
 */
export function scheduleCall(timestampMs: number, callback: () => void): () => void {
  let timer: NodeJS.Timeout;
  const scheduleNext = () => {
    const remainingMs = timestampMs - Date.now();
    const next = remainingMs > LONGEST_DELAY_MS ? scheduleNext : callback;
    timer = setTimeout(next, Math.min(Math.max(0, remainingMs), LONGEST_DELAY_MS)).unref();
  };
  scheduleNext();
  return () => clearTimeout(timer);
}
