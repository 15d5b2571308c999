import { retryDelay } from '../../base/common/retry-delay';

/** After so long a life the next failure is a new one. */
const STABLE_MS = 30_000;

/** Says when a process that ended is started again: at once the first time, then ever later. */
export class RestartPace {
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
    // Only the first restart after a success: the later ones of a run all count.
    if (this.lastReadyAt !== null && this.now() - this.lastReadyAt >= STABLE_MS) this.reset();
    this.lastReadyAt = null;
    this.attempt += 1;
    const { attempt } = this;
    return { attempt, delayMs: attempt === 1 ? 0 : retryDelay(attempt - 1) };
  }
}
