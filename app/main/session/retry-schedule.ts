export interface RetryScheduleOptions {
  nowMs: () => number;
  delayAfter: (consecutiveFailures: number) => number;
  /** Forced when one of the attempts put off since the last retry was. */
  onDue: (force: boolean) => void;
}

export interface RetrySchedule {
  /** Since the last `clear`. */
  consecutiveFailures(): number;
  nextRetryAt(): number;
  /** Milliseconds, 0 when nothing speaks against another attempt. */
  timeToRetry(): number;
  /** Puts an attempt that failed off, longer each time, and answers for how long. */
  postpone(force: boolean): number;
  /** Nothing is retried by itself any more; the failures stay counted. */
  cancel(): void;
  clear(): void;
}

/** Knows when the next attempt is due after failures, and makes it then. */
export function createRetrySchedule(options: RetryScheduleOptions): RetrySchedule {
  const { nowMs, delayAfter, onDue } = options;
  let timer: NodeJS.Timeout | null = null;
  let failures = 0;
  let nextRetryAt = 0;
  /** The same moment for `performance.now()`. */
  let dueAt = 0;
  let forceNext = false;

  /**
   * The system's clock may be set back for hours, and the other one may stand still while the computer
   * sleeps: the wait is over when either says so.
   */
  const timeToRetry = () => Math.max(0, Math.min(nextRetryAt - nowMs(), dueAt - performance.now()));

  const cancel = () => {
    if (timer) clearTimeout(timer);
    timer = null;
  };

  const wait = () => {
    cancel();
    timer = setTimeout(() => {
      timer = null;
      if (timeToRetry() > 0) {
        wait();
        return;
      }
      const force = forceNext;
      forceNext = false;
      onDue(force);
    }, timeToRetry());
    timer.unref();
  };

  return {
    consecutiveFailures: () => failures,
    nextRetryAt: () => nextRetryAt,
    timeToRetry,
    postpone(force) {
      failures++;
      if (force) forceNext = true;
      const delay = delayAfter(failures);
      nextRetryAt = nowMs() + delay;
      dueAt = performance.now() + delay;
      wait();
      return delay;
    },
    cancel,
    clear() {
      cancel();
      failures = 0;
      nextRetryAt = 0;
      dueAt = 0;
      forceNext = false;
    },
  };
}
