export interface RetryScheduleOptions {
  nowMs: () => number;
  delayAfter: (consecutiveFailures: number) => number;
  onDue: (force: boolean) => void;
}

export interface RetrySchedule {
  /** Returns the number of failures since the last `clear`. */
  consecutiveFailures(): number;
  nextRetryAt(): number;
  /** Returns the milliseconds until the next attempt is allowed, or 0 if it is allowed now. */
  timeToRetry(): number;
  /** Schedules the next attempt after a failure, with a longer delay each time. Returns the delay in milliseconds. */
  postpone(force: boolean): number;
  /** Cancels the scheduled attempt, but keeps the number of failures. */
  cancel(): void;
  clear(): void;
}

/** Decides when to try again after failures, and calls `onDue` at that time. */
export function createRetrySchedule(options: RetryScheduleOptions): RetrySchedule {
  const { nowMs, delayAfter, onDue } = options;
  let timer: NodeJS.Timeout | null = null;
  let failures = 0;
  let nextRetryAt = 0;
  /** The same time as `nextRetryAt`, measured by `performance.now()`. */
  let dueAt = 0;
  let forceNext = false;

  /**
   * Returns the milliseconds until the next attempt is allowed, measured by two clocks. The shorter time counts: the
   * system's clock may be set back by hours, and `performance.now()` may stop while the computer sleeps.
   */
  const timeToRetry = () => Math.max(0, Math.min(nextRetryAt - nowMs(), dueAt - performance.now()));

  const cancel = () => {
    if (timer) clearTimeout(timer);
    timer = null;
  };

  const startTimer = () => {
    cancel();
    timer = setTimeout(() => {
      timer = null;
      if (timeToRetry() > 0) {
        startTimer();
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
      startTimer();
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
