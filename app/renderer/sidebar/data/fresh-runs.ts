/** Does a piece of work once at a time, for all who ask for it together. */
export function createFreshRuns(work: () => Promise<void>) {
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
    /** A run that begins after it was asked for: what has just happened is in it. */
    fresh(): Promise<void> {
      if (!next && !running) return start();
      next ??= (running ?? Promise.resolve()).then(start, start);
      return next;
    },

    /** Also the one that is under way. */
    any: (): Promise<void> => running ?? next ?? start(),
  };
}
