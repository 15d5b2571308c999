import { getRetryDelayMs } from '../../base/common/retry-delay';

/** If a process was ready for at least this long before it ended, the restart delay is reset. */
const STABLE_MS = 30_000;

/**
 * Calculates how long to wait before a process that has ended is started again. The first restart happens
 * immediately, and later ones wait increasingly long.
 */
export class RestartBackoff {
  private attempt = 0;
  private lastReadyAt: number | null = null;

  constructor(private readonly now: () => number = Date.now) {}

  noteReady(): void {
    this.lastReadyAt = this.now();
  }

  reset(): void {
    this.attempt = 0;
  }

  next(): { attempt: number; delayMs: number } {
    // Resets the restart delay if the last process ran long enough to count as stable.
    if (this.lastReadyAt !== null && this.now() - this.lastReadyAt >= STABLE_MS) this.reset();
    this.lastReadyAt = null;
    this.attempt += 1;
    const { attempt } = this;
    return { attempt, delayMs: attempt === 1 ? 0 : getRetryDelayMs(attempt - 1) };
  }
}
