/**
 * Returns functions that start `work`, but never while it is still running. If `fresh` is called during a run, `work`
 * runs once more afterwards, and all such calls wait for that run.
 */
export function createNonOverlappingRunner(work: () => Promise<void>) {
  let running: Promise<void> | null = null;
  let nextRun: Promise<void> | null = null;

  const start = (): Promise<void> => {
    nextRun = null;
    running = work().finally(() => {
      running = null;
    });
    return running;
  };

  return {
    /** Waits for a run of `work` that starts after this call, because a run in progress may have read outdated data. */
    fresh(): Promise<void> {
      if (nextRun) return nextRun;
      if (!running) return start();
      nextRun = running.then(start, start);
      return nextRun;
    },

    waitForAnyRun: (): Promise<void> => running ?? nextRun ?? start(),
  };
}
