const FIRST_MS = 1000;
const SOON_MS = 5000;
/** After these, two minutes have passed. */
const TRIES_IN_HASTE = 26;
const LONGEST_MS = 60_000;
const JITTER_RATIO = 0.2;

/**
 * How long to wait after so many failures in a row of something that agents can't work without. Its
 * cause is mostly gone soon, and somebody sits there waiting; one that stays is not worth much work.
 */
export function retryDelay(failures: number): number {
  return failures <= TRIES_IN_HASTE
    ? Math.min(FIRST_MS * 2 ** (failures - 1), SOON_MS)
    : Math.min(SOON_MS * 2 ** (failures - TRIES_IN_HASTE), LONGEST_MS);
}

/** Between 80 and 100 % of the delay, so that many clients do not return at once. */
export function jitteredRetryDelayMs(delayMs: number, random: () => number): number {
  if (delayMs <= 0) return 0;
  const drawn = random();
  const share = Number.isFinite(drawn) ? Math.min(1, Math.max(0, drawn)) : 0;
  const jittered = Math.round(delayMs * (1 - JITTER_RATIO + JITTER_RATIO * share));
  return Math.min(delayMs, Math.max(1, jittered));
}
