import { setTimeout as pause } from 'node:timers/promises';
import { BrowserInspectionTimeoutError, BrowserOperationCancelledError } from './tool-errors';

export const BROWSER_POLL_INTERVAL_MS = 100;

const DEFAULT_MS = 5000;
const MIN_MS = 100;
const MAX_MS = 30_000;

export function clampActionTimeout(value: number): number {
  const requestedMs = Number.isFinite(value) && value > 0 ? Math.floor(value) : DEFAULT_MS;
  return Math.min(MAX_MS, Math.max(MIN_MS, requestedMs));
}

/** The time limit of a tool call. */
export class ActionTimeLimit {
  private readonly endsAt: number;

  constructor(readonly totalMs: number) {
    this.endsAt = Date.now() + totalMs;
  }

  get leftMs(): number {
    return Math.max(0, this.endsAt - Date.now());
  }

  /** Waits before the page is checked again. Returns early if the call is canceled or times out. */
  async pause(signal?: AbortSignal): Promise<void> {
    const ms = Math.min(BROWSER_POLL_INTERVAL_MS, this.leftMs);
    await pause(ms, undefined, { signal }).catch(() => {});
  }
}

/**
 * Waits for the work, but not longer than `timeoutMs`. The work itself isn't interrupted if the time is over or the
 * call is canceled.
 */
export async function pageInspectionWithTimeout<Result>(
  work: Promise<Result>,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  let abort = () => {};
  const interrupted = new Promise<never>((_resolve, reject) => {
    abort = () => reject(new BrowserOperationCancelledError('Browser inspection cancelled.'));
    timer = setTimeout(
      () => reject(new BrowserInspectionTimeoutError('Page inspection timed out.')),
      Math.max(0, timeoutMs),
    );
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
  });
  try {
    return await Promise.race([interrupted, work]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
    // Prevents an unhandled rejection if the work fails after this function has returned.
    work.catch(() => {});
  }
}
