/**
 * The shortest time between two flushes. New text arrives more often, but rendering all of it would slow down the page.
 */
const MIN_INTERVAL_MS = 50;
/** The longest wait for a frame, as a hidden page renders none. */
const MAX_WAIT_MS = 100;

export interface FrameQueue {
  add(run: () => void): void;
  /** Runs everything in the queue immediately. */
  flush(): void;
}

/** How long rendering new answer text may take. The next frame is left free for it. */
const TEXT_RENDERING_MS = 25;
let textShownAt = Number.NEGATIVE_INFINITY;

/** Postpones queued work to a later frame. Must be called when a growing answer shows new text. */
export function noteNewWords(): void {
  textShownAt = performance.now();
}

/**
 * Creates a queue that runs all functions of a few frames together and in order, so that the page is rendered only
 * once. After a pause, it waits only for the next frame.
 */
export function createFrameQueue(): FrameQueue {
  const queue: (() => void)[] = [];
  let frame = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let notBefore = 0;
  const awaitFrame = () => {
    frame = requestAnimationFrame(() => {
      if (performance.now() - textShownAt < TEXT_RENDERING_MS) awaitFrame();
      else flush();
    });
  };
  const flush = () => {
    cancelAnimationFrame(frame);
    clearTimeout(pause);
    clearTimeout(timer);
    notBefore = performance.now() + MIN_INTERVAL_MS;
    for (const run of queue.splice(0)) {
      try {
        run();
      } catch (error) {
        // The other functions don't depend on this one.
        reportError(error);
      }
    }
  };
  return {
    add(run) {
      if (queue.push(run) > 1) return;
      timer = setTimeout(flush, MAX_WAIT_MS);
      const wait = notBefore - performance.now();
      if (wait > 0) pause = setTimeout(awaitFrame, wait);
      else awaitFrame();
    },
    flush,
  };
}
