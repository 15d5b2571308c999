/**
 * Chinese, Japanese and Korean are written without blanks around a mark, an address or a name. What ends it
 * there, all that reads a text has to know alike.
 */

/** Korean has blanks between its words, but none beside marks and addresses. */
const WITHOUT_BLANKS =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Bopomofo}ー';
const LETTERS = `${WITHOUT_BLANKS}\\p{Script=Hangul}`;
/** Some of them other scripts have, too, but no address. */
const SIGNS = '，。、；：！？～…—“”（）「」『』【】《》〈〉〔〕［］｛｝｡､｢｣';

/** One of their letters and signs. */
export const UNSPACED = `[${LETTERS}${SIGNS}]`;

/** Marks around their words: no code has those, also not behind another word, as in `API**密钥**`. */
export const MARKED_UNSPACED = `[!*~[]{1,4}${UNSPACED}`;

/** A letter or digit that belongs to the same word as the one beside it. */
export const WORD_LETTER = `(?:(?![${LETTERS}])[\\p{L}\\p{N}])`;

/**
 * Begins another part of an address, as in `/wiki/中国`, or is no part of it: right behind a Latin letter, a
 * digit or the host. Marks around the address change nothing.
 */
const NEXT_WORD = `[${LETTERS}](?<=(?:[\\p{Script=Latin}\\d][*~]*|(?:://|www\\.)[^\\s/]*/).)`;
const END = `(?:[${SIGNS}]|${NEXT_WORD})`;
const ADDRESS = new RegExp(`(?:https?://|www\\.)(?:(?!${END})[^\\s<>])*(?=(${END})?)`, 'giu');

/** Puts a sign behind each address that ends before a letter or sign of these scripts. */
export const endAddresses = (text: string, end: string): string =>
  text.replace(ADDRESS, (address, next?: string) => (next ? address + end : address));

const BETWEEN = `[\\s${SIGNS}]*`;
const WORD = new RegExp(
  `${BETWEEN}(?:[${WITHOUT_BLANKS}]|[^\\s${WITHOUT_BLANKS}${SIGNS}]+)${BETWEEN}`,
  'gu',
);

/** With all that stands around them. Without blanks each letter counts as one. */
export const wordsOf = (text: string): string[] => text.match(WORD) ?? [];
