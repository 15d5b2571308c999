/**
 * The shortest time between two flushes of the queue. New text arrives more often, but rendering each piece separately
 * would slow down the page.
 */
const MIN_INTERVAL_MS = 50;
/**
 * The longest time that queued work waits for a frame. A hidden page renders no frames, so its queued work starts after
 * this time.
 */
const MAX_WAIT_MS = 100;

export interface AnimationFrameQueue {
  add(run: () => void): void;
  /** Runs everything in the queue immediately. */
  flush(): void;
}

/**
 * How long other updates are postponed after new answer text was shown, so that they aren't rendered in the same frame.
 */
const TEXT_RENDERING_MS = 25;
let textShownAt = Number.NEGATIVE_INFINITY;

/**
 * Must be called when new answer text is shown. Queued updates are then delayed, so that they aren't rendered in the
 * same frame.
 */
export function delayQueuedUpdatesWhileTextRenders(): void {
  textShownAt = performance.now();
}

/**
 * Creates a queue that runs the added functions together in one frame, so that the page is rendered only once for all
 * of them.
 */
export function createAnimationFrameQueue(): AnimationFrameQueue {
  const queue: (() => void)[] = [];
  let nextFlushAt = 0;
  let frame = 0;
  /** Waits until at least `MIN_INTERVAL_MS` have passed since events were last delivered to the page. */
  let delayTimer: ReturnType<typeof setTimeout> | undefined;
  /** Flushes the queue after `MAX_WAIT_MS` if no frame has been rendered by then. */
  let deadlineTimer: ReturnType<typeof setTimeout> | undefined;
  const flushInNextFrame = () => {
    frame = requestAnimationFrame(() => {
      const isRenderingText = performance.now() - textShownAt < TEXT_RENDERING_MS;
      if (isRenderingText) flushInNextFrame();
      else flush();
    });
  };
  const flush = () => {
    cancelAnimationFrame(frame);
    clearTimeout(delayTimer);
    clearTimeout(deadlineTimer);
    nextFlushAt = performance.now() + MIN_INTERVAL_MS;
    for (const run of queue.splice(0)) {
      try {
        run();
      } catch (error) {
        reportError(error);
      }
    }
  };
  return {
    add(run) {
      queue.push(run);
      const isScheduled = queue.length > 1;
      if (isScheduled) return;
      deadlineTimer = setTimeout(flush, MAX_WAIT_MS);
      const delayMs = nextFlushAt - performance.now();
      if (delayMs > 0) delayTimer = setTimeout(flushInNextFrame, delayMs);
      else flushInNextFrame();
    },
    flush,
  };
}
