/** Makes sure that an asynchronous function doesn't run twice at the same time. Simultaneous callers share a run. */
export function createNonOverlappingRunner(work: () => Promise<void>) {
  let running: Promise<void> | null = null;
  let next: Promise<void> | null = null;

  const start = (): Promise<void> => {
    next = null;
    running = work().finally(() => {
      running = null;
    });
    return running;
  };

  return {
    /** Waits for a run that starts after this call, so that its result isn't outdated. */
    fresh(): Promise<void> {
      if (!next && !running) return start();
      next ??= (running ?? Promise.resolve()).then(start, start);
      return next;
    },

    /** Waits for the current run. If there is none, starts one. */
    any: (): Promise<void> => running ?? next ?? start(),
  };
}
