import { expect, it } from 'vitest';
import { isCutWithin, splitMarkdown } from './split-markdown';

const long = (text: string) => `${text} ${'and so on '.repeat(110)}`;

it.each<[string, string[]]>([
  ['paragraphs', [`${long('A')}\n\n`, `${long('B')}\n\n`, 'C']],
  ['a short one', ['A\n\nB']],
  ['blank lines in code', [`${long('A')}\n\n`, `~~~\n${long('B')}\n\`\`\`\n\nC\n~~~\n\n`, 'D']],
  ['code on one line', [`\`\`\`a\`\`\` ${long('A')}\n\n`, 'B']],
  ['items', [`- ${long('A')}\n\n  B\n`, `- ${long('C')}\n`, '2. D\n3. E']],
  ['a list that the reader has to count', [`1. ${long('A')}\n1. B\n\n1. C\n\n`, 'D']],
  ['a text that defines links', [`${long('A [b]')}\n\n`, 'C\n\n[b]: https://example.com']],
])('cuts between the blocks of a text: %s', (_, pieces) => {
  expect(splitMarkdown(pieces.join(''), false)).toEqual(pieces);
});

it('cuts a very long paragraph between lines that can begin one', () => {
  const log = '0:01 some words\n'.repeat(700);
  const pieces = splitMarkdown(`# Log\n${log}    at a\n[b]: c\n${log}\nD`, false);
  expect(pieces.length).toBeGreaterThan(20);
  expect(pieces.filter((piece) => !/^(?:# Log|0:01|D)/.test(piece))).toEqual([]);
  expect(pieces.map(isCutWithin).lastIndexOf(true)).toBe(pieces.length - 1);
  for (const other of [`a | b\n--- | ---\n${log}`, `- a\n${log}`, `> a\n${log}`]) {
    expect(splitMarkdown(other, false)).toEqual([other]);
  }
});

it('waits for a line to be whole', () => {
  const before = `- ${long('A')}\n\n`;
  expect(splitMarkdown(`${before}B`, true)).toHaveLength(1);
  expect(splitMarkdown(`${before}B\n`, true)).toHaveLength(2);
});
