import type { DiffLine } from './parse-unified-diff-lines';

interface Place {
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
  const add = (side: Place['side'], content: string): Place => {
    const from = text[side].length;
    text[side] += `${content}\n`;
    return { side, from, to: from + content.length };
  };
  const places = lines.map((line) => {
    if (line.kind === 'hunk-break') return null;
    if (line.kind === 'add') return add('after', line.content);
    const before = add('before', line.content);
    return line.kind === 'del' ? before : add('after', line.content);
  });
  return { ...text, places };
}
