import { wait } from '../wait';
import { type HostOperationOutcome, isTransientCode } from './run-host-operation';

const RETRY_DELAY_MS = 1000;
const MAX_SUGGESTED_DELAY_MS = 5000;

const isTransientFailure = (error: unknown) =>
  error instanceof Error &&
  (error.name === 'TimeoutError' ||
    (error instanceof TypeError && /fetch|network|load failed/i.test(error.message)));

/** Returns the delay before a second attempt, or null if that wouldn't help. */
function getRetryDelay(outcome: HostOperationOutcome): number | null {
  if (!('error' in outcome) || !outcome.retryable || !isTransientCode(outcome.code)) return null;
  const suggested = outcome.retryAfterMs ?? 0;
  return suggested > MAX_SUGGESTED_DELAY_MS ? null : Math.max(RETRY_DELAY_MS, suggested);
}

/**
 * Runs an operation that only reads data, and repeats it once if the host or the connection to it was temporarily
 * unavailable.
 */
export async function retryTransientHostOperation(
  operation: () => Promise<HostOperationOutcome>,
  signal?: AbortSignal,
): Promise<HostOperationOutcome> {
  signal?.throwIfAborted();
  let delay: number;
  try {
    const outcome = await operation();
    signal?.throwIfAborted();
    const suggested = getRetryDelay(outcome);
    if (suggested === null) return outcome;
    delay = suggested;
  } catch (error) {
    signal?.throwIfAborted();
    if (!isTransientFailure(error)) throw error;
    delay = RETRY_DELAY_MS;
  }
  await wait(delay, signal);
  try {
    return await operation();
  } finally {
    signal?.throwIfAborted();
  }
}
