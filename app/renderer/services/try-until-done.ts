/** Does it again that long after each failure, until it succeeds or the returned function is called. */
export function tryUntilDone(work: () => Promise<void>, pauseMs: number): () => void {
  let isWanted = true;
  let timer: ReturnType<typeof setTimeout>;
  const attempt = () =>
    work().catch(() => {
      if (isWanted) timer = setTimeout(attempt, pauseMs);
    });
  void attempt();
  return () => {
    isWanted = false;
    clearTimeout(timer);
  };
}
