import { posix } from 'node:path';
import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';

/** So many letters in a row are no accident, whatever signs and breaks an agent has put between them. */
const LETTERS = 16;
const WORDS = /[0-9A-Za-z\x80-\xff]+/g;
/** Any two texts can have fewer passages in common. */
const FEW_PASSAGES = 10;
const MOVED = 0.4;
const COPIED = 0.9;
/** Of the passages that are a text's own: what was written after its pattern has next to none of them. */
const OWN = 0.25;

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

/** A small number in place of a passage: of very many texts there would be too much to remember. */
function markOf(passage: string): number {
  let mark = 0;
  for (let place = 0; place < passage.length; place += 1) {
    mark = Math.imul(mark ^ passage.charCodeAt(place), 0x01000193);
  }
  return mark >>> 2;
}

/** From each word on, the letters of as many words as it takes. */
function* passagesInPieces(text: string, see: (passage: number) => void): Pieces<void> {
  let begun: string[] = [];
  for (const [word] of withoutLicence(text).matchAll(WORDS)) {
    yield;
    const longer: string[] = [];
    for (const letters of [...begun, '']) {
      const passage = letters + word;
      if (passage.length < LETTERS) longer.push(passage);
      else see(markOf(passage));
    }
    begun = longer;
  }
}

function* setInPieces(text: string): Pieces<ReadonlySet<number>> {
  const passages = new Set<number>();
  yield* passagesInPieces(text, (passage) => passages.add(passage));
  return passages;
}

/** By a passage the place of the original that has it, or of all that do. */
type Owners = Map<number, number | number[]>;

/** All in one would hold up the others whenever it grows. */
const OWNER_MAPS = 64;
const ownersOf = (owners: readonly Owners[], passage: number) =>
  owners[passage % OWNER_MAPS] as Owners;

/** Answers whether the original at this place, which is the last one yet, is a new owner. */
function noteOwner(owners: Owners, passage: number, place: number): boolean {
  const known = owners.get(passage);
  if (known === place || (typeof known === 'object' && known.at(-1) === place)) return false;
  if (known === undefined) owners.set(passage, place);
  else if (typeof known === 'number') owners.set(passage, [known, place]);
  else known.push(place);
  return true;
}

/** The owners of all passages, and how many each original has. */
function* ownersInPieces(
  originals: readonly Original[],
): Pieces<{ owners: readonly Owners[]; sizes: readonly number[] }> {
  const owners = Array.from({ length: OWNER_MAPS }, (): Owners => new Map());
  const sizes: number[] = [];
  for (const [place, { text }] of originals.entries()) {
    let size = 0;
    yield* passagesInPieces(text, (passage) => {
      if (noteOwner(ownersOf(owners, passage), passage, place)) size += 1;
    });
    sizes.push(size);
  }
  return { owners, sizes };
}

/** Whether a text has passages of an original that the project's own texts don't have. */
function* hasOwnInPieces(
  original: string,
  passages: ReadonlySet<number>,
  common: ReadonlySet<number>,
): Pieces<boolean> {
  let [own, count, others] = [0, 0, 0];
  for (const passage of yield* setInPieces(original)) {
    if (common.has(passage)) continue;
    own += 1;
    if (passages.has(passage)) count += 1;
  }
  for (const passage of passages) {
    yield;
    if (!common.has(passage)) others += 1;
  }
  // One of few can be a password.
  if (own < FEW_PASSAGES) return count > 0;
  return count >= OWN * (count < FEW_PASSAGES ? own : Math.min(own, others));
}

/** A project writes files alike that have the same ending and lie in the same folder. */
export const kindOf = (name: string): string => `${posix.dirname(name)}/${posix.extname(name)}`;

/** How many passages of each original a text has. */
function* countInPieces(
  passages: ReadonlySet<number>,
  owners: readonly Owners[],
): Pieces<ReadonlyMap<number, number>> {
  const counts = new Map<number, number>();
  for (const passage of passages) {
    yield;
    const known = ownersOf(owners, passage).get(passage) ?? [];
    for (const place of typeof known === 'number' ? [known] : known)
      counts.set(place, (counts.get(place) ?? 0) + 1);
  }
  return counts;
}

/**
 * Answers of a new text from which of the originals it was made, also where that was split, joined with others,
 * or formatted. The project's texts like an original tell what others may have in common with it.
 */
export async function compareWith(
  originals: readonly Original[],
  readLike: (name: string) => Promise<string>,
): Promise<(text: string) => Promise<string | undefined>> {
  const { owners, sizes } = await inPieces(ownersInPieces(originals));
  const kinds = new Map<string, Promise<ReadonlySet<number>>>();
  const readCommon = (name: string) => {
    const kind = kindOf(name);
    const known = kinds.get(kind) ?? readLike(name).then((texts) => inPieces(setInPieces(texts)));
    kinds.set(kind, known);
    return known;
  };
  return async (text) => {
    const passages = await inPieces(setInPieces(text));
    const counts = await inPieces(countInPieces(passages, owners));
    const found: { original: Original; share: number }[] = [];
    for (const [place, count] of counts) {
      const original = originals[place] as Original;
      const { isThere } = original;
      const size = sizes[place] ?? count;
      const isFew = count < FEW_PASSAGES;
      const share = Math.max(
        isFew && isThere ? 0 : count / size,
        isFew ? 0 : count / passages.size,
      );
      const least = isThere || size < FEW_PASSAGES ? COPIED : MOVED;
      if (share >= least) found.push({ original, share });
    }
    for (const { original, share } of found.sort((a, b) => b.share - a.share)) {
      const { name, text: before } = original;
      if (share >= COPIED) return name;
      if (await inPieces(hasOwnInPieces(before, passages, await readCommon(name)))) return name;
    }
    return undefined;
  };
}
