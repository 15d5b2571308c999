/** Long work that pauses now and then: whoever does it may let others go on before the next piece. */
export type Pieces<Result> = Generator<undefined, Result>;

export function atOnce<Result>(work: Pieces<Result>): Result {
  let next = work.next();
  while (!next.done) next = work.next();
  return next.value;
}

const PIECE_LENGTH = 5000;

/** Long lists are worked through piece by piece. */
export function* piecesOf<Item>(items: readonly Item[]): Generator<readonly Item[]> {
  if (items.length <= PIECE_LENGTH) yield items;
  else {
    for (let start = 0; start < items.length; start += PIECE_LENGTH) {
      yield items.slice(start, start + PIECE_LENGTH);
    }
  }
}

/** All that is under way shares it: nobody else gets a turn between their stretches. */
const STRETCH_MS = 8;
let underWay = 0;

/** Lets the page answer between the pieces, however many there are. */
export async function inPieces<Result>(work: Pieces<Result>, signal?: AbortSignal) {
  underWay += 1;
  try {
    for (;;) {
      const end = performance.now() + STRETCH_MS / underWay;
      let next = work.next();
      while (!next.done && performance.now() < end) next = work.next();
      if (next.done) return next.value;
      await new Promise((resolve) => setTimeout(resolve));
      signal?.throwIfAborted();
    }
  } finally {
    underWay -= 1;
  }
}
