/** Runs an operation and returns its result. If the signal aborts first, throws the signal's reason at once. */
export async function withAbortSignal<Result>(
  operation: () => Result | Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  if (!signal) return operation();
  signal.throwIfAborted();

  let onAbort = () => {};
  const aborted = new Promise<never>((_, reject) => {
    onAbort = () => reject(signal.reason);
    signal.addEventListener('abort', onAbort, { once: true });
  });
  const running = Promise.resolve().then(() => {
    // Checks the signal again, because it may have been aborted between the call of `withAbortSignal` and now.
    signal.throwIfAborted();
    return operation();
  });
  try {
    return await Promise.race([running, aborted]);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}

/**
 * Runs an operation that can be canceled: the signal that it receives aborts after the time limit, or when the parent
 * signal aborts. An operation that ignores the signal continues, but its result is lost.
 */
export async function withDeadline<Result>(
  operation: (signal: AbortSignal) => Result | Promise<Result>,
  timeoutMs: number,
  message: string,
  parent?: AbortSignal,
): Promise<Result> {
  const controller = new AbortController();
  const followParent = () => controller.abort(parent?.reason ?? new Error(message));
  if (parent?.aborted) followParent();
  else parent?.addEventListener('abort', followParent, { once: true });
  const timer = setTimeout(() => controller.abort(new Error(message)), timeoutMs);
  try {
    return await withAbortSignal(() => operation(controller.signal), controller.signal);
  } finally {
    clearTimeout(timer);
    parent?.removeEventListener('abort', followParent);
  }
}

/**
 * Returns a signal that aborts after the time limit, or when the other signal aborts, if there is one. `AbortSignal.any`
 * alone doesn't guarantee this: Node.js 20 can discard a timeout that has no listener, and the combined signal then
 * never aborts.
 */
export function createSignalWithTimeout(
  signal: AbortSignal | undefined,
  timeoutMs: number,
): AbortSignal {
  const timeout = AbortSignal.timeout(timeoutMs);
  timeout.addEventListener('abort', () => {});
  return signal ? AbortSignal.any([signal, timeout]) : timeout;
}
