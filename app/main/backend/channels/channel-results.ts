/*
 * Builds the success and failure results that channel handlers return, so that a thrown error
 * reaches the caller as a plain value, and hands out the backend only while it is ready.
 */
import { toIpcFailure } from '../../../shared/ipc-failure';
import type { IpcResult } from '../../../shared/ipc-result';
import type { Backend } from '../backend';

type Failure = Extract<IpcResult, { success: false }>;

/**
 * The details are spread last, so they add fields such as a code and can also replace the error
 * text.
 */
export const createFailureResult = (error: string, details: Partial<Failure> = {}): Failure => ({
  success: false,
  error,
  ...details,
});
export const NOT_READY = { code: 'origin_runtime_unavailable', retryable: true };

/** Runs an operation and returns whether it succeeded, with an error message if it failed. */
export async function attempt(
  operation: () => Promise<unknown>,
  fallback: string,
): Promise<IpcResult> {
  try {
    await operation();
    return { success: true };
  } catch (error) {
    return toIpcFailure(error, fallback);
  }
}

export function getReadyBackend(backend: Backend | null): Backend | null {
  return backend?.isReady() ? backend : null;
}
