/**
 * Makes sure that an asynchronous function never runs twice at the same time. Simultaneous callers wait for the same
 * run.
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
    /** Waits for a run that starts after this call, so that its result isn't outdated. */
    fresh(): Promise<void> {
      if (!nextRun && !running) return start();
      nextRun ??= (running ?? Promise.resolve()).then(start, start);
      return nextRun;
    },

    /** Waits for the current run, or starts a run if there is none. */
    any: (): Promise<void> => running ?? nextRun ?? start(),
  };
}
