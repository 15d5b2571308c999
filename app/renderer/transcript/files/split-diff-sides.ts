import type { DiffLine } from './parse-unified-diff-lines';

export interface LinePosition {
  side: 'before' | 'after';
  from: number;
  to: number;
}

/**
 * Returns the file's text before and after the change, as far as the diff contains it, and the position of each diff
 * line in one of these texts. Syntax highlighting needs these texts, because it can't highlight single lines.
 */
export function splitDiffSides(lines: readonly DiffLine[]) {
  const text = { before: '', after: '' };
  const add = (side: LinePosition['side'], content: string): LinePosition => {
    const from = text[side].length;
    text[side] += `${content}\n`;
    return { side, from, to: from + content.length };
  };
  const places = lines.map((line) => {
    if (line.kind === 'hunk-break') return null;
    if (line.kind === 'add' || line.kind === 'meta') return add('after', line.text);
    if (line.kind === 'remove') return add('before', line.text);
    add('before', line.text);
    return add('after', line.text);
  });
  return { ...text, places };
}
