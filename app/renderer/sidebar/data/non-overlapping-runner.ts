/**
 * Returns functions that start `work`, but never twice at once. All calls of `fresh` during a run wait for the same
 * further run.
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
    /** Waits for a run that starts after this call. A run in progress may have read outdated data. */
    fresh(): Promise<void> {
      if (nextRun) return nextRun;
      if (!running) return start();
      nextRun = running.then(start, start);
      return nextRun;
    },

    waitForAnyRun: (): Promise<void> => running ?? nextRun ?? start(),
  };
}
