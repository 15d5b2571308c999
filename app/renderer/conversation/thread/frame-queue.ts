/** A hidden page draws no frames. */
const LONGEST_WAIT_MS = 100;

export interface FrameQueue {
  add(run: () => void): void;
  /** Does now what waits for the frame. */
  flush(): void;
}

/** Does all that comes up within one frame together and in its order, so that the page is drawn once for it. */
export function createFrameQueue(): FrameQueue {
  const waiting: (() => void)[] = [];
  let frame = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const flush = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    for (const run of waiting.splice(0)) {
      try {
        run();
      } catch (error) {
        // The others do not depend on it.
        reportError(error);
      }
    }
  };
  return {
    add(run) {
      if (waiting.push(run) > 1) return;
      timer = setTimeout(flush, LONGEST_WAIT_MS);
      frame = requestAnimationFrame(flush);
    },
    flush,
  };
}
