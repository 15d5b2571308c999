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

/** What a sign ends or separates, one after the other: a list of very many is long to make and to clear away. */
export function* partsOf(text: string, end: string): Generator<string> {
  for (let start = 0, next = 0; start < text.length; start = next + 1) {
    next = text.indexOf(end, start);
    if (next < 0) next = text.length;
    yield text.slice(start, next);
  }
}

/** All that is under way shares it: nobody else gets a turn between their stretches. */
const STRETCH_MS = 8;
let underWay = 0;
/** When the others get their turn; 0 where they just had it. */
let end = 0;
const letOthersBegin = () => {
  end = 0;
};

/** Lets the page answer between the pieces, however many there are, and however many works follow each other. */
export async function inPieces<Result>(work: Pieces<Result>, signal?: AbortSignal) {
  underWay += 1;
  try {
    for (;;) {
      if (end === 0) {
        end = performance.now() + STRETCH_MS / underWay;
        setTimeout(letOthersBegin);
      }
      while (performance.now() < end) {
        const next = work.next();
        if (next.done) return next.value;
      }
      await new Promise((resolve) => setTimeout(resolve));
      signal?.throwIfAborted();
      end = 0;
    }
  } finally {
    underWay -= 1;
  }
}
