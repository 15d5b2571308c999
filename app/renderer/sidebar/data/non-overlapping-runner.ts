/** Returns functions that run `work`, but never twice at the same time. Callers share a run where possible. */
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
    /** Waits for a run that begins after this call, because a current run may have read old data. */
    fresh(): Promise<void> {
      if (nextRun) return nextRun;
      if (!running) return start();
      nextRun = running.then(start, start);
      return nextRun;
    },

    waitForAnyRun: (): Promise<void> => running ?? nextRun ?? start(),
  };
}
