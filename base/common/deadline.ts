/** The operation's result, or the signal's reason as soon as it aborts, whichever comes first. */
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
    // The signal may have aborted in the step that called us.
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
 * Runs the operation under a signal of its own, which aborts when the time is up or the parent
 * aborts. An operation that ignores its signal goes on unheard.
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
