/*
 * Checks where a URL ends when text without spaces follows it, and how many words such text
 * contains.
 */
import { expect, it } from 'vitest';
import { separateUrlsFromFollowingCjkText, splitIntoWords } from './unspaced-scripts';

it.each([
  ['请看https://a.example/b|，然后告诉我', 'before a punctuation mark'],
  ['「https://a.example/|」（www.b.example|）', 'for each of two URLs'],
  ['https://a.example|を見て、https://a.example/|を見て', 'directly after the domain'],
  ['http://localhost:3000|을 열어 줘', 'directly after a digit'],
  ['**https://a.example/b**|请先看', 'after markdown marks'],
  ['https://例え.jp/wiki/中国/ジョン・レノン_2?q=東京&x', 'not within the URL'],
  ['https://a.example/b, https://a.example/c', 'not in other scripts'],
])(
  'separateUrlsFromFollowingCjkText inserts "|" between a URL and the Chinese, Japanese or Korean text after the URL: %j (%s)',
  (ended) => {
    // The "|" in each example marks the expected place. It is removed from the input, so examples
    // without one must come back unchanged.
    expect(separateUrlsFromFollowingCjkText(ended.replaceAll('|', ''), '|')).toBe(ended);
  },
);

it('splitIntoWords also splits Chinese and Japanese texts, which have no spaces between words', () => {
  // The third text has four words: three single characters and "README". Spaces and punctuation,
  // even the dash between "a" and "b", belong to the words beside them.
  const texts = ['', ' Two  words ', '先保存 README。', '저장해 주세요!', '“a — b”'];
  expect(texts.map((text) => splitIntoWords(text).length)).toEqual([0, 2, 4, 2, 2]);
});
