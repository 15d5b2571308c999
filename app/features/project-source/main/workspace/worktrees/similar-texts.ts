import { setImmediate as letOthersGoOn } from 'node:timers/promises';
import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';

/** So many letters in a row are no accident, whatever signs and breaks an agent has put between them. */
const LETTERS = 16;
const WORDS = /[0-9A-Za-z\x80-\xff]+/g;
/** Any two texts can have fewer passages in common. */
const FEW_PASSAGES = 10;
const MOVED = 0.4;
const COPIED = 0.9;

/** Where a licence stands, which all files of a project may have. */
const HEAD_LENGTH = 5000;
const COMMENTS = /\/\*[\s\S]*?\*\/|<!--[\s\S]*?-->|(?:^[ \t]*(?:\/\/|#).*\n?)+/gm;
const LICENCE = /copyright|licensed under|spdx-license/i;

const withoutLicence = (text: string): string =>
  text.slice(0, HEAD_LENGTH).replace(COMMENTS, (words) => (LICENCE.test(words) ? '' : words)) +
  text.slice(HEAD_LENGTH);

export interface Original {
  name: string;
  /** Its bytes, one for each character. */
  text: string;
  /** Then a new text is its copy, or only looks like it. */
  isThere: boolean;
}

/** From each word on, the letters of as many words as it takes. */
function* passagesInPieces(text: string): Pieces<ReadonlySet<string>> {
  const passages = new Set<string>();
  let begun: string[] = [];
  for (const [word] of withoutLicence(text).matchAll(WORDS)) {
    yield;
    const longer: string[] = [];
    for (const letters of [...begun, '']) {
      const passage = letters + word;
      if (passage.length < LETTERS) longer.push(passage);
      else passages.add(passage);
    }
    begun = longer;
  }
  return passages;
}

function* setsInPieces(originals: readonly Original[]): Pieces<ReadonlySet<string>[]> {
  const sets: ReadonlySet<string>[] = [];
  for (const { text } of originals) sets.push(yield* passagesInPieces(text));
  return sets;
}

/** By a passage the places of the originals that have it. */
function* ownersInPieces(sets: readonly ReadonlySet<string>[]): Pieces<Map<string, number[]>> {
  const owners = new Map<string, number[]>();
  for (const [place, passages] of sets.entries()) {
    for (const passage of passages) {
      yield;
      const known = owners.get(passage);
      if (known) known.push(place);
      else owners.set(passage, [place]);
    }
  }
  return owners;
}

/** How many passages of each original a text has. */
function* countInPieces(
  passages: ReadonlySet<string>,
  owners: ReadonlyMap<string, readonly number[]>,
): Pieces<ReadonlyMap<number, number>> {
  const counts = new Map<number, number>();
  for (const passage of passages) {
    yield;
    for (const place of owners.get(passage) ?? []) counts.set(place, (counts.get(place) ?? 0) + 1);
  }
  return counts;
}

/**
 * Answers of a new text from which of the originals it was made, also where that was split, joined with others,
 * or formatted.
 */
export async function compareWith(
  originals: readonly Original[],
): Promise<(text: string) => Promise<string | undefined>> {
  const sets = await inPieces(setsInPieces(originals));
  const owners = await inPieces(ownersInPieces(sets));
  return async (text) => {
    // Many short texts hold up the others as well as a long one.
    await letOthersGoOn();
    const passages = await inPieces(passagesInPieces(text));
    const counts = await inPieces(countInPieces(passages, owners));
    let [found, most]: [string | undefined, number] = [undefined, 0];
    for (const [place, count] of counts) {
      const { name = '', isThere = false } = originals[place] ?? {};
      const size = sets[place]?.size ?? count;
      const isFew = count < FEW_PASSAGES;
      const share = Math.max(
        isFew && isThere ? 0 : count / size,
        isFew ? 0 : count / passages.size,
      );
      const least = isThere || size < FEW_PASSAGES ? COPIED : MOVED;
      if (share > most && share >= least) [found, most] = [name, share];
    }
    return found;
  };
}
