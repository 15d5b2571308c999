const FIRST_MS = 1000;
const QUICK_RETRY_MS = 5000;
/** The number of retries with short delays. Together, they take about two minutes. */
const QUICK_ATTEMPTS = 26;
const MAX_MS = 60_000;
const JITTER_RATIO = 0.2;

/**
 * Returns how long to wait before the next attempt. The delay is short at first, because most problems disappear soon,
 * and grows with each failure.
 */
export function getRetryDelayMs(failureCount: number): number {
  return failureCount <= QUICK_ATTEMPTS
    ? Math.min(FIRST_MS * 2 ** (failureCount - 1), QUICK_RETRY_MS)
    : Math.min(QUICK_RETRY_MS * 2 ** (failureCount - QUICK_ATTEMPTS), MAX_MS);
}

/**
 * Returns a random delay between 80 and 100 % of the given one, so that many clients don't reconnect at the same time.
 */
export function jitteredRetryDelayMs(delayMs: number, random: () => number): number {
  if (delayMs <= 0) return 0;
  const randomNumber = random();
  const share = Number.isFinite(randomNumber) ? Math.min(1, Math.max(0, randomNumber)) : 0;
  const jittered = Math.round(delayMs * (1 - JITTER_RATIO + JITTER_RATIO * share));
  return Math.min(delayMs, Math.max(1, jittered));
}
