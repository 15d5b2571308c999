import { wait } from '../wait';
import { type HostOperationOutcome, isTransientCode } from './run-host-operation';

const RETRY_DELAY_MS = 1000;
const MAX_SUGGESTED_DELAY_MS = 5000;

const isTransientFailure = (error: unknown) =>
  error instanceof Error &&
  (error.name === 'TimeoutError' ||
    (error instanceof TypeError && /fetch|network|load failed/i.test(error.message)));

function getRetryDelay(outcome: HostOperationOutcome): number | null {
  if (!('error' in outcome) || !outcome.retryable || !isTransientCode(outcome.code)) return null;
  const suggested = outcome.retryAfterMs ?? 0;
  return suggested > MAX_SUGGESTED_DELAY_MS ? null : Math.max(RETRY_DELAY_MS, suggested);
}

/**
 * Runs an operation that only reads data. If the host or the connection to it was temporarily unavailable, repeats the
 * operation once.
 */
export async function retryTransientHostOperation(
  operation: () => Promise<HostOperationOutcome>,
  signal?: AbortSignal,
): Promise<HostOperationOutcome> {
  const run = async () => {
    signal?.throwIfAborted();
    try {
      return await operation();
    } finally {
      // Throws an error instead of returning the result if the caller no longer needs it.
      signal?.throwIfAborted();
    }
  };

  let retryDelay: number | null;
  try {
    const outcome = await run();
    retryDelay = getRetryDelay(outcome);
    if (retryDelay === null) return outcome;
  } catch (error) {
    if (signal?.aborted || !isTransientFailure(error)) throw error;
    retryDelay = RETRY_DELAY_MS;
  }
  await wait(retryDelay, signal);
  return run();
}
