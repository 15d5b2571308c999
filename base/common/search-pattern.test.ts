/*
 * Searches for each spelling of a word in each of its other spellings, and then checks what must
 * not match. The spellings come from the same function that the pattern is built with.
 */
import { expect, it } from 'vitest';
import {
  createSearchPattern,
  findMatchRanges,
  getUnicodeVariantsForSearch,
} from './search-pattern';

const WORDS = [
  'ガイド',
  'パスワード',
  'プログラム',
  'データベース',
  'ぺージ',
  'ヴァージョン',
  '設定ファイル',
  '한국어',
  '설정',
  '비밀번호',
  '값이',
  '저장 위치',
  '中文',
  '数据库',
  '（重要）',
  'ABC123',
  'README.md',
  'Überblick',
  'naïve',
  'Tiếng Việt',
];

it.each(WORDS)(
  'a search finds %s in all its Unicode forms, whichever of them the user has entered',
  (word) => {
    for (const text of getUnicodeVariantsForSearch(word)) {
      // Only the query is in lowercase, so words such as "README.md" also show that case is
      // ignored.
      for (const query of getUnicodeVariantsForSearch(word.toLowerCase())) {
        const found = findMatchRanges(`x${text}. ${text}`, createSearchPattern(query));
        // The second match starts after "x", the first copy, a period and a space, so at 1 +
        // length + 2.
        expect(found.map(({ start }) => start)).toEqual([1, text.length + 3]);
        expect(found[0]?.end).toBe(1 + text.length);
      }
    }
  },
);

it('a search matches characters exactly: special characters are literal, and “e” doesn’t match “é”', () => {
  const signs = '(b)-/\\^$.*+?[]{}|#&~,=!<>:;@%_`"\'…①';
  expect(findMatchRanges(`a ${signs} c`, createSearchPattern(signs.toUpperCase()))).toEqual([
    { start: 2, end: 2 + signs.length },
  ]);
  expect(findMatchRanges('AAaa', createSearchPattern('aa'))).toHaveLength(2);
  for (const [text, part] of [
    ['ガ', 'カ'],
    ['각', '가'],
    ['é', 'e'],
  ] as const) {
    // The decomposed "é" begins with a plain "e". Only the check for a combining character after
    // the match rules it out.
    for (const form of getUnicodeVariantsForSearch(text))
      expect(findMatchRanges(form, createSearchPattern(part))).toEqual([]);
  }
});
