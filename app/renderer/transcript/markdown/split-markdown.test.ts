/*
 * Checks where a text may be cut: each table row lists the expected pieces, which are joined and
 * must come back unchanged. The other tests cover paragraphs over 10,000 characters and text still
 * arriving.
 */
import { expect, it } from 'vitest';
import { endsWithinParagraphOrList, splitMarkdown } from './split-markdown';

/**
 * Adds 1,100 characters, well over the minimum piece length of 300, so a cut is allowed after it.
 */
const long = (text: string) => `${text} ${'and so on '.repeat(110)}`;

it.each<[string, string[]]>([
  ['between paragraphs', [`${long('A')}\n\n`, `${long('B')}\n\n`, 'C']],
  ['not at all if it is short', ['A\n\nB']],
  [
    'not at blank lines in code',
    [`${long('A')}\n\n`, `~~~\n${long('B')}\n\`\`\`\n\nC\n~~~\n\n`, 'D'],
  ],
  ['after code on one line', [`\`\`\`a\`\`\` ${long('A')}\n\n`, 'B']],
  ['between list items', [`- ${long('A')}\n\n  B\n`, `- ${long('C')}\n`, '2. D\n3. E']],
  ['not within a list whose items are all numbered 1', [`1. ${long('A')}\n1. B\n\n1. C\n\n`, 'D']],
  ['before the definitions of links', [`${long('A [b]')}\n\n`, 'C\n\n[b]: https://example.com']],
])('splits a text %s', (_, pieces) => {
  expect(splitMarkdown(pieces.join(''), false)).toEqual(pieces);
});

it('splitMarkdown doesn’t split a long paragraph before a line that would become a code block or link definition', () => {
  // 700 lines of 16 characters make 11,200, just over the length from which paragraphs are split.
  const log = '0:01 some words\n'.repeat(700);
  const pieces = splitMarkdown(`# Log\n${log}    at a\n[b]: c\n${log}\nD`, false);
  expect(pieces.length).toBeGreaterThan(20);
  expect(pieces.filter((piece) => !/^(?:# Log|0:01|D)/.test(piece))).toEqual([]);
  expect(pieces.map(endsWithinParagraphOrList).lastIndexOf(true)).toBe(pieces.length - 1);
  // A first or second line that can't be part of a paragraph clears its start, and no blank line
  // follows to set a new one.
  for (const other of [`a | b\n--- | ---\n${log}`, `- a\n${log}`, `> a\n${log}`]) {
    expect(splitMarkdown(other, false)).toEqual([other]);
  }
});

it('while a Markdown text is still arriving, splitMarkdown does not split it before an incomplete line', () => {
  const before = `- ${long('A')}\n\n`;
  expect(splitMarkdown(`${before}B`, true)).toHaveLength(1);
  expect(splitMarkdown(`${before}B\n`, true)).toHaveLength(2);
});
