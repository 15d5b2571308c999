/** Words are shown more slowly than they come: whoever reads sees no difference, and the page has time. */
const PAUSE_MS = 50;
/** A hidden page draws no frames. */
const LONGEST_WAIT_MS = 100;

export interface FrameQueue {
  add(run: () => void): void;
  /** Does now what waits for the frame. */
  flush(): void;
}

/** The next frame lays out new words and paints them, which is enough. */
const WORDS_TAKE_MS = 25;
let wordsShownAt = Number.NEGATIVE_INFINITY;

/** To be called when words of a growing answer come onto the page: news then wait for a later frame. */
export function noteNewWords(): void {
  wordsShownAt = performance.now();
}

/**
 * Does all that comes up within a few frames together and in its order, so that the page is drawn once for
 * it. What comes after a pause waits for the next frame alone.
 */
export function createFrameQueue(): FrameQueue {
  const waiting: (() => void)[] = [];
  let frame = 0;
  let pause: ReturnType<typeof setTimeout> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let notBefore = 0;
  const awaitFrame = () => {
    frame = requestAnimationFrame(() => {
      if (performance.now() - wordsShownAt < WORDS_TAKE_MS) awaitFrame();
      else flush();
    });
  };
  const flush = () => {
    cancelAnimationFrame(frame);
    clearTimeout(pause);
    clearTimeout(timer);
    notBefore = performance.now() + PAUSE_MS;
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
      const wait = notBefore - performance.now();
      if (wait > 0) pause = setTimeout(awaitFrame, wait);
      else awaitFrame();
    },
    flush,
  };
}
