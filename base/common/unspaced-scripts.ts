/**
 * Patterns for Chinese, Japanese and Korean text, in which URLs, names and Markdown syntax often aren't separated by
 * spaces.
 */

/** Chinese and Japanese letters. Korean isn't included, because it has spaces between words. */
const LETTERS_WITHOUT_SPACES =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Bopomofo}ー';
const LETTERS = `${LETTERS_WITHOUT_SPACES}\\p{Script=Hangul}`;
/**
 * Chinese, Japanese and Korean punctuation marks. Some of them also occur in texts in other languages, but never in
 * URLs, so a URL always ends before them.
 */
const PUNCTUATION = '，。、；：！？～…—“”（）「」『』【】《》〈〉〔〕［］｛｝｡､｢｣';

/** Matches a Chinese, Japanese or Korean letter or punctuation mark. */
export const UNSPACED = `[${LETTERS}${PUNCTUATION}]`;

/**
 * Matches markdown marks before a Chinese, Japanese or Korean character. They are always formatting, never part of
 * code, even directly after a word, as in `API**密钥**`.
 */
export const MARKED_UNSPACED = `[!*~[]{1,4}${UNSPACED}`;

/** Matches a letter or digit that isn't Chinese, Japanese or Korean. */
export const WORD_LETTER = `(?:(?![${LETTERS}])[\\p{L}\\p{N}])`;

/**
 * Matches a Chinese, Japanese or Korean letter that directly follows a URL, such as 请 in `example.com/a请看`. A letter
 * after a slash, as in `/wiki/中国`, is part of the URL.
 */
const LETTER_AFTER_URL = `[${LETTERS}](?<=(?:[\\p{Script=Latin}\\d][*~]*|(?:://|www\\.)[^\\s/]*/).)`;
const URL_END = `(?:[${PUNCTUATION}]|${LETTER_AFTER_URL})`;
const URL_WITH_END = new RegExp(
  `(?:https?://|www\\.)(?:(?!${URL_END})[^\\s<>])*(?=(${URL_END})?)`,
  'giu',
);

/**
 * Inserts `separator` after each URL that is directly followed by a Chinese, Japanese or Korean letter or punctuation
 * mark.
 */
export const separateUrlsFromFollowingCjkText = (text: string, separator: string): string =>
  text.replace(URL_WITH_END, (address, next?: string) => (next ? address + separator : address));

const AROUND_WORD = `[\\s${PUNCTUATION}]*`;
const WORD = new RegExp(
  `${AROUND_WORD}(?:[${LETTERS_WITHOUT_SPACES}]|[^\\s${LETTERS_WITHOUT_SPACES}${PUNCTUATION}]+)${AROUND_WORD}`,
  'gu',
);

/**
 * Splits a text into words, together with the whitespace and punctuation around them. Each Chinese or Japanese
 * character counts as a word.
 */
export const splitIntoWords = (text: string): string[] => text.match(WORD) ?? [];
