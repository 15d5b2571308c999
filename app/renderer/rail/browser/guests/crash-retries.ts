const MAX_RETRIES = 3;
const WINDOW_MS = 30_000;
const FIRST_DELAY_MS = 250;

/** How often a crashed page was restarted, and when it first crashed. */
export interface CrashRetries {
  attempts: number;
  since: number;
}

export const NO_CRASH: CrashRetries = { attempts: 0, since: 0 };

/** Returns how long to wait before restarting a crashed page, or null if it crashes too often. */
export function planRetryAfterCrash(
  previousRetries: CrashRetries,
  now: number,
): { retries: CrashRetries; delayMs: number | null } {
  const startsAnew = previousRetries.attempts === 0 || now - previousRetries.since >= WINDOW_MS;
  const { attempts, since } = startsAnew ? { attempts: 0, since: now } : previousRetries;
  if (attempts >= MAX_RETRIES) return { retries: previousRetries, delayMs: null };
  return {
    retries: { attempts: attempts + 1, since },
    delayMs: FIRST_DELAY_MS * 2 ** attempts,
  };
}
