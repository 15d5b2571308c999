/**
 * Calls `work` again after each failure, with a pause in between, until it succeeds or the returned function is called.
 */
export function retryUntilSuccess(work: () => Promise<void>, pauseMs: number): () => void {
  let isActive = true;
  let timer: ReturnType<typeof setTimeout>;
  const attempt = () =>
    work().catch(() => {
      if (isActive) timer = setTimeout(attempt, pauseMs);
    });
  void attempt();
  return () => {
    isActive = false;
    clearTimeout(timer);
  };
}
