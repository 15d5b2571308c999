import type { DiffLine } from './parse-unified-diff-lines';

export interface PlaceInSide {
  side: 'before' | 'after';
  from: number;
  to: number;
}

/**
 * The file before and after the change, as far as the patch shows it: only in its own text has a
 * line the right colours. Each line knows its place there.
 */
export function diffSides(lines: readonly DiffLine[]) {
  const text = { before: '', after: '' };
  const add = (side: PlaceInSide['side'], content: string): PlaceInSide => {
    const from = text[side].length;
    text[side] += `${content}\n`;
    return { side, from, to: from + content.length };
  };
  const places = lines.map((line) => {
    if (line.kind === 'hunk-break') return null;
    if (line.kind === 'add' || line.kind === 'meta') return add('after', line.text);
    const before = add('before', line.text);
    return line.kind === 'remove' ? before : add('after', line.text);
  });
  return { ...text, places };
}
