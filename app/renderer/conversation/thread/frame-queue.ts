/**
 * The shortest time between two flushes. New text arrives more often, but rendering all of it would slow down the page.
 */
const MIN_INTERVAL_MS = 50;
/** The longest time to wait for a frame. A hidden page renders no frames, so its queue runs after this time. */
const MAX_WAIT_MS = 100;

export interface FrameQueue {
  add(run: () => void): void;
  /** Runs everything in the queue immediately. */
  flush(): void;
}

/** The longest time that rendering new answer text takes. During this time, queued work waits for the next frame. */
const TEXT_RENDERING_MS = 25;
let textShownAt = Number.NEGATIVE_INFINITY;

/** Must be called when new answer text is shown. Delays queued work, so that both aren't rendered in the same frame. */
export function noteAnswerTextShown(): void {
  textShownAt = performance.now();
}

/**
 * Creates a queue that runs the added functions together in one frame, so that the page is rendered only once for all
 * of them.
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
        // Only reports the error, so that the other functions still run.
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
