const MOST_RETRIES = 3;
const WINDOW_MS = 30_000;
const FIRST_DELAY_MS = 250;

/** The new starts of a page whose process died, since the first of its deaths. */
export interface CrashRetries {
  attempts: number;
  since: number;
}

export const NO_CRASH: CrashRetries = { attempts: 0, since: 0 };

/** How long to wait before the page is made anew; null when it dies too often for that. */
export function retryAfterCrash(
  before: CrashRetries,
  now: number,
): { retries: CrashRetries; delayMs: number | null } {
  const isOver = before.attempts === 0 || now - before.since >= WINDOW_MS;
  const { attempts, since } = isOver ? { attempts: 0, since: now } : before;
  if (attempts >= MOST_RETRIES) return { retries: before, delayMs: null };
  return {
    retries: { attempts: attempts + 1, since },
    delayMs: FIRST_DELAY_MS * 2 ** attempts,
  };
}
