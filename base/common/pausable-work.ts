/** Work that is divided into pieces, so that other tasks can run between them. */
export type PausableWork<Result> = Generator<undefined, Result>;

/** Runs pausable work synchronously, for callers that can't await a promise. */
export function runWithoutPausing<Result>(work: PausableWork<Result>): Result {
  let next = work.next();
  while (!next.done) next = work.next();
  return next.value;
}

const PIECE_LENGTH = 5000;

/** Splits a list into chunks, so that work on a long list can pause after each of them. */
export function* splitIntoChunks<Item>(items: readonly Item[]): Generator<readonly Item[]> {
  if (items.length <= PIECE_LENGTH) yield items;
  else {
    for (let start = 0; start < items.length; start += PIECE_LENGTH) {
      yield items.slice(start, start + PIECE_LENGTH);
    }
  }
}

/**
 * Splits a text at a separator, and returns one part at a time. Creating an array with all parts would take long for a
 * very long text.
 */
export function* splitLazily(text: string, separator: string): Generator<string> {
  for (let start = 0, next = 0; start < text.length; start = next + 1) {
    next = text.indexOf(separator, start);
    if (next < 0) next = text.length;
    yield text.slice(start, next);
  }
}

/** How long the work may block other tasks before it pauses. All work that is in progress shares this time. */
const MAX_BLOCKING_MS = 8;
let runningCount = 0;
let sharedPauseTime = 0;
const resetSharedPauseTime = () => {
  sharedPauseTime = 0;
};

/**
 * Runs work in short pieces with pauses between them, in which the page can respond. All calls share one time limit for
 * the work between two pauses, so that many short operations in a row can't block the page either.
 */
export async function runWithoutBlockingEventLoop<Result>(
  work: PausableWork<Result>,
  signal?: AbortSignal,
) {
  runningCount += 1;
  try {
    for (;;) {
      // Sets the time at which all pausable work must pause. A timer clears this time as soon as the event loop runs
      // other tasks, so that later work gets a new time limit.
      if (sharedPauseTime === 0) {
        sharedPauseTime = performance.now() + MAX_BLOCKING_MS / runningCount;
        setTimeout(resetSharedPauseTime);
      }
      while (performance.now() < sharedPauseTime) {
        const next = work.next();
        if (next.done) return next.value;
      }
      // Lets the browser or Node.js handle other events before the work continues.
      await new Promise((resolve) => setTimeout(resolve));
      signal?.throwIfAborted();
      sharedPauseTime = 0;
    }
  } finally {
    runningCount -= 1;
  }
}
