/*
 * Covers the eviction order of the cache, the cutting of tokens at arbitrary positions and the
 * exact limit for long lines. The cache gets a fake tokenizer, so no worker is needed, whereas the
 * excerpts use real tokens.
 */
import { expect, it, vi } from 'vitest';
import { getTokensBetween } from './code-words';
import { createHighlightCache, hasLongLine } from './highlight-cache';
import { tokenizeCode } from './highlighter';

it('the cache for syntax highlighting keeps the 50 most recently used texts', async () => {
  const findNone = vi.fn(async () => null);
  const cache = createHighlightCache(findNone);
  for (let index = 0; index < 50; index++) await cache.highlight(`${index}`, 'ts');
  // This hit moves "0" to the end, which makes "1" the oldest entry. The null result counts as
  // cached, so the tokenizer isn't called again.
  await cache.highlight('0', 'ts');
  expect(findNone).toHaveBeenCalledTimes(50);

  // The same text in another language is a separate entry. It is the 51st, so "1" is evicted.
  await cache.highlight('0', 'js');
  expect(findNone).toHaveBeenCalledTimes(51);
  expect(cache.find('0', 'ts')).toBeNull();
  expect(cache.find('1', 'ts')).toBeUndefined();
});

it('an excerpt of highlighted code starts and ends exactly at the given positions, even within a word', () => {
  const code = 'const a = `x $' + '{b(1)}`; /* one\ntwo */\nlet c;';
  const words = tokenizeCode(code, 'ts');
  if (!words) throw new Error('No words');
  const between = (from: number, to?: number) =>
    getTokensBetween(code, words, from, to ?? code.length).map(
      ({ text, kind }) => `${kind}:${text}`,
    );

  expect(between(0).join('')).toContain(
    'keyword:constplain: a = string:`x plain:${function:bplain:(',
  );
  const line = code.indexOf('\n') + 1;
  expect(between(line, code.indexOf('\n', line))).toEqual(['comment:two */']);
  expect(between(code.indexOf('let'))).toEqual(['keyword:let', 'plain: c;']);
  expect(between(code.length)).toEqual([]);
  expect(tokenizeCode(code, 'klingon')).toBeNull();
});

it('hasLongLine returns true only if a line of the text has more than 10,000 characters', () => {
  const long = 'x'.repeat(10_001);
  // Has exactly 10,000 characters before its line break, the longest line that is still allowed.
  const short = `${long.slice(1)}\n`;
  for (const code of [long, `${long}\n`, short + long, `\n${short}${long}\n${short}`]) {
    expect(hasLongLine(code)).toBe(true);
  }
  for (const code of ['', short.repeat(3), '\n'.repeat(30_000), short + long.slice(1)]) {
    expect(hasLongLine(code)).toBe(false);
  }
});
