import { setTimeout as pause } from 'node:timers/promises';
import { BrowserInspectionTimeoutError, BrowserOperationCancelledError } from './tool-errors';

export const BROWSER_POLL_INTERVAL_MS = 100;

const DEFAULT_MS = 5000;
const LEAST_MS = 100;
const MOST_MS = 30_000;

export function clampActionTimeout(value: number): number {
  const asked = Number.isFinite(value) && value > 0 ? Math.floor(value) : DEFAULT_MS;
  return Math.min(MOST_MS, Math.max(LEAST_MS, asked));
}

/** How long a call may take as a whole. */
export class ActionTime {
  private readonly endsAt: number;

  constructor(readonly totalMs: number) {
    this.endsAt = Date.now() + totalMs;
  }

  get leftMs(): number {
    return Math.max(0, this.endsAt - Date.now());
  }

  /** Until the next look at the page; ends at once with the call. */
  async pause(signal?: AbortSignal): Promise<void> {
    const ms = Math.min(BROWSER_POLL_INTERVAL_MS, this.leftMs);
    await pause(ms, undefined, { signal }).catch(() => {});
  }
}

/** The work itself goes on; nobody waits for it any longer. */
export async function pageInspectionWithTimeout<Result>(
  work: Promise<Result>,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  let abort = () => {};
  const ended = new Promise<never>((_resolve, reject) => {
    abort = () => reject(new BrowserOperationCancelledError('Browser inspection cancelled.'));
    timer = setTimeout(
      () => reject(new BrowserInspectionTimeoutError('Page inspection timed out.')),
      Math.max(0, timeoutMs),
    );
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
  });
  try {
    return await Promise.race([ended, work]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
    // Its failure is nobody's concern now.
    work.catch(() => {});
  }
}
