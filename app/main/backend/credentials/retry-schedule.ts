const CREDENTIAL_REFRESH_RETRY_DELAYS_MS = [1000, 5000, 15_000, 60_000];

/** One retry at a time, each later than the one before. */
export class RetrySchedule {
  private attempt = 0;
  private timer: NodeJS.Timeout | null = null;

  schedule(retry: () => unknown): void {
    if (this.timer) return;
    const delays = CREDENTIAL_REFRESH_RETRY_DELAYS_MS;
    const delay = delays[Math.min(this.attempt, delays.length - 1)];
    this.attempt += 1;
    this.timer = setTimeout(() => {
      this.timer = null;
      retry();
    }, delay).unref();
  }

  reset(): void {
    clearTimeout(this.timer ?? undefined);
    this.timer = null;
    this.attempt = 0;
  }
}
