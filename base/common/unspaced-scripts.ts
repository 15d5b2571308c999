/**
 * Patterns for Chinese, Japanese and Korean texts. They have no spaces around markdown marks, URLs or names, so all
 * code that parses texts has to agree on where these end.
 */

/** The letters of scripts without spaces between words. Korean has such spaces, but none around marks and URLs. */
const LETTERS_WITHOUT_SPACES =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Bopomofo}ー';
const LETTERS = `${LETTERS_WITHOUT_SPACES}\\p{Script=Hangul}`;
/** Punctuation marks of these scripts. Other scripts use some of them too, but not in URLs. */
const PUNCTUATION = '，。、；：！？～…—“”（）「」『』【】《》〈〉〔〕［］｛｝｡､｢｣';

/** Matches a letter or punctuation mark of these scripts. */
export const UNSPACED = `[${LETTERS}${PUNCTUATION}]`;

/**
 * Matches markdown marks before a letter or punctuation mark of these scripts. Such marks are never code, even directly
 * after a word, as in `API**密钥**`.
 */
export const MARKED_UNSPACED = `[!*~[]{1,4}${UNSPACED}`;

/** Matches a letter or digit of all other scripts. Neighboring ones belong to the same word. */
export const WORD_LETTER = `(?:(?![${LETTERS}])[\\p{L}\\p{N}])`;

/**
 * Matches a letter of these scripts that ends the URL before it. This is the case directly after a Latin letter, a
 * digit or the domain, but not after a slash, as in `/wiki/中国`. Markdown marks in between make no difference.
 */
const LETTER_AFTER_URL = `[${LETTERS}](?<=(?:[\\p{Script=Latin}\\d][*~]*|(?:://|www\\.)[^\\s/]*/).)`;
const URL_END = `(?:[${PUNCTUATION}]|${LETTER_AFTER_URL})`;
const URL_WITH_END = new RegExp(
  `(?:https?://|www\\.)(?:(?!${URL_END})[^\\s<>])*(?=(${URL_END})?)`,
  'giu',
);

/** Inserts `separator` after each URL that is directly followed by a letter or punctuation mark of these scripts. */
export const insertAfterUrls = (text: string, separator: string): string =>
  text.replace(URL_WITH_END, (address, next?: string) => (next ? address + separator : address));

const AROUND_WORD = `[\\s${PUNCTUATION}]*`;
const WORD = new RegExp(
  `${AROUND_WORD}(?:[${LETTERS_WITHOUT_SPACES}]|[^\\s${LETTERS_WITHOUT_SPACES}${PUNCTUATION}]+)${AROUND_WORD}`,
  'gu',
);

/**
 * Splits a text into words, together with the whitespace and punctuation around them. In scripts without spaces between
 * words, each letter counts as a word.
 */
export const splitIntoWords = (text: string): string[] => text.match(WORD) ?? [];
