import { getRetryDelayMs } from '../common/retry-delay';

/** Schedules one retry at a time, with a longer delay after each failure. */
export class RetrySchedule {
  private failures = 0;
  private timer: NodeJS.Timeout | null = null;

  schedule(retry: () => unknown): void {
    if (this.timer) return;
    this.failures += 1;
    this.timer = setTimeout(() => {
      this.timer = null;
      retry();
    }, getRetryDelayMs(this.failures)).unref();
  }

  reset(): void {
    clearTimeout(this.timer ?? undefined);
    this.timer = null;
    this.failures = 0;
  }
}
