/**
 * A text can say the same words in capitals, in another width, and with letters in parts, as in names of
 * files from a Mac. It is searched as it stands, so that each place is right in it.
 */

/** From "！" to half of "ﾟ". */
const [FIRST, LAST] = [0xff01, 0xff9f];

/** "a" for "ａ", and "カ" for "ｶ". */
const usualWidths = new Map(
  Array.from({ length: LAST - FIRST + 1 }, (_, place) => {
    const sign = String.fromCharCode(FIRST + place);
    return [sign, sign.normalize('NFKC')] as const;
  }),
);
const otherWidths = new Map([...usualWidths].map(([sign, usual]) => [usual, sign]));

/** As most texts have it. */
export const inUsualForm = (words: string): string =>
  Array.from(words, (sign) => usualWidths.get(sign) ?? sign)
    .join('')
    .normalize('NFC');

/** All ways in which words may be written from end to end. */
export function formsOf(words: string): Set<string> {
  const whole = inUsualForm(words);
  const parts = whole.normalize('NFD');
  return new Set([whole, parts, [...parts].map((sign) => otherWidths.get(sign) ?? sign).join('')]);
}

/** Parts of a letter that would be another one without them. */
const PART = '[\\u0300-\\u036f\\u1160-\\u11ff\\u3099\\u309a\\uff9e\\uff9f]';

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
const letterPattern = (letter: string) => `(?:${[...formsOf(letter)].map(escaped).join('|')})`;

/** For a pattern: words in any form, whatever stands `between` their letters. */
export const wordsPattern = (words: string, between = ''): string =>
  `${[...inUsualForm(words)].map(letterPattern).join(between)}(?!${PART})`;

export const searchPattern = (words: string): RegExp => new RegExp(wordsPattern(words), 'giu');

export const holds = (text: string, pattern: RegExp): boolean => text.search(pattern) >= 0;

export interface TextRange {
  start: number;
  end: number;
}

/** Every place that says it, never one over the other. */
export const placesOf = (text: string, pattern: RegExp): TextRange[] =>
  Array.from(text.matchAll(pattern), ({ index, 0: found }) => ({
    start: index,
    end: index + found.length,
  }));
