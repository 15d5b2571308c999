import { retryDelay } from '../common/retry-delay';

/** One retry at a time, each later than the one before. */
export class RetrySchedule {
  private failures = 0;
  private timer: NodeJS.Timeout | null = null;

  schedule(retry: () => unknown): void {
    if (this.timer) return;
    this.failures += 1;
    this.timer = setTimeout(() => {
      this.timer = null;
      retry();
    }, retryDelay(this.failures)).unref();
  }

  reset(): void {
    clearTimeout(this.timer ?? undefined);
    this.timer = null;
    this.failures = 0;
  }
}
