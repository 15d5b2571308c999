/**
 * A search that ignores case and the width of characters. It also ignores whether an accented letter is stored as one
 * character or as two, as in file names on macOS. It searches the original text instead of a normalized copy, so that
 * the positions of the results are correct.
 */

/** The Unicode range that contains the full-width and half-width forms of characters, from "！" to "ﾟ". */
const [FIRST, LAST] = [0xff01, 0xff9f];

/** Maps characters to their usual width, such as "ａ" to "a" and "ｶ" to "カ". */
const usualWidths = new Map(
  Array.from({ length: LAST - FIRST + 1 }, (_, offset) => {
    const character = String.fromCharCode(FIRST + offset);
    return [character, character.normalize('NFKC')] as const;
  }),
);
const otherWidths = new Map([...usualWidths].map(([character, usual]) => [usual, character]));

/**
 * Normalizes the Unicode characters of a text. Full-width and half-width variants become characters of the usual width,
 * and decomposed letters become composed ones.
 */
export const normalizeUnicodeForSearch = (phrase: string): string =>
  Array.from(phrase, (character) => usualWidths.get(character) ?? character)
    .join('')
    .normalize('NFC');

/**
 * Returns the forms in which a text may be written: with composed letters, with decomposed ones, or with characters of
 * another width.
 */
export function getUnicodeVariantsForSearch(phrase: string): Set<string> {
  const composed = normalizeUnicodeForSearch(phrase);
  const decomposed = composed.normalize('NFD');
  return new Set([
    composed,
    decomposed,
    [...decomposed].map((character) => otherWidths.get(character) ?? character).join(''),
  ]);
}

/** Matches a combining character, such as an accent. */
const COMBINING_CHARACTER = '[\\u0300-\\u036f\\u1160-\\u11ff\\u3099\\u309a\\uff9e\\uff9f]';

const escapePattern = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
const letterPattern = (letter: string) =>
  `(?:${[...getUnicodeVariantsForSearch(letter)].map(escapePattern).join('|')})`;

/**
 * Returns a regex source that matches a phrase regardless of Unicode variants, such as composed and decomposed accents.
 * `between` is a pattern for characters that may stand between its letters.
 */
export const createPhrasePattern = (phrase: string, between = ''): string =>
  `${[...normalizeUnicodeForSearch(phrase)].map(letterPattern).join(between)}(?!${COMBINING_CHARACTER})`;

export const createSearchPattern = (phrase: string): RegExp =>
  new RegExp(createPhrasePattern(phrase), 'giu');

export const containsMatch = (text: string, pattern: RegExp): boolean => text.search(pattern) >= 0;

export interface TextRange {
  start: number;
  end: number;
}

/** Returns the positions of all matches, which never overlap. */
export const findMatchRanges = (text: string, pattern: RegExp): TextRange[] =>
  Array.from(text.matchAll(pattern), ({ index, 0: matchedText }) => ({
    start: index,
    end: index + matchedText.length,
  }));
