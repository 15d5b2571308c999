import { UNSPACED } from '../../../../base/common/unspaced-scripts';
import { fenceFinder } from './normalize-markdown';

/** Of the last line nobody knows yet what it will be: a rule, an item, or the line below a heading. */
const UNKNOWN_LINE = /(?<![^\n])[ \t]*[-=+]+$/;
/** More of them may follow, or what they stand before. */
const LAST_MARKS = /[*_~`\\]+$/;

const BLOCK_START = /^\s*(?:(?:[-*+•]|\d+[.)])\s|#{1,6}\s|>)/;
const TABLE_ROW = /^\s*\|/;
const TABLE_RULE = /^[\s|:-]*$/;

const MARKS = /\\.|`+|\*+|_+|~+/gs;
const BEFORE_OPENING = new RegExp(`^$|[\\s([{"'“‘«—–*_~>]|${UNSPACED}`, 'u');
const WORD = /[\p{L}\p{N}_]/u;
/** Nobody writes more of them within each other: they are no marks then. */
const MOST_OPEN = 6;

/** What closes all that is open at the end of a paragraph, the last of it first. */
function closingMarks(text: string): string {
  const open: string[] = [];
  MARKS.lastIndex = 0;
  for (let found = MARKS.exec(text); found; found = MARKS.exec(text)) {
    let [mark] = found;
    const [sign = ''] = mark;
    const before = text.charAt(found.index - 1);
    const after = text.charAt(MARKS.lastIndex);
    if (sign === '`') {
      const closing = new RegExp(`(?<!\`)${mark}(?!\`)`, 'g');
      closing.lastIndex = MARKS.lastIndex;
      if (!closing.test(text)) return [mark, ...open].join('');
      MARKS.lastIndex = closing.lastIndex;
      continue;
    }
    if (sign === '\\' || (sign === '~' && mark !== '~~')) continue;

    const place = open.findIndex((other) => other.startsWith(sign));
    if (place >= 0 && /\S/.test(before) && !(sign === '_' && WORD.test(after))) {
      const [left = ''] = open.splice(0, place + 1).slice(-1);
      if (left.length > mark.length) open.unshift(left.slice(mark.length));
      mark = mark.slice(left.length);
    }
    const isOpening =
      BEFORE_OPENING.test(before) || (mark.length > 1 && sign !== '_' && /\p{L}/u.test(before));
    if (mark && isOpening && /\S/.test(after)) open.unshift(mark);
    if (open.length > MOST_OPEN) return '';
  }
  return open.join('');
}

/** Where a table begins of which nobody can tell yet that it is one. */
function tableHeadOf(lines: readonly string[]): number | null {
  const isWhole = lines.at(-1) === '';
  const written = isWhole ? lines.slice(0, -1) : lines;
  const head = written.findLastIndex((line) => !TABLE_ROW.test(line)) + 1;
  const [, second, third] = written.slice(head);
  const isAwaited = second === undefined || (!third && !isWhole && TABLE_RULE.test(second));
  return head < written.length && isAwaited ? head : null;
}

/**
 * The end of a text that grows, as it will look: marks that are still open are closed, and what nobody can tell
 * yet waits for its next words. Else its source would stand there for a moment, and the line then change.
 */
export function closeGrowingEnd(text: string): string {
  const lines = text.split('\n');
  const fences = fenceFinder();
  let paragraph = 0;
  let block = 0;
  let isFenced = false;
  for (const [place, line] of lines.entries()) {
    isFenced = fences.isFenced(line);
    const isLast = place === lines.length - 1;
    if (isFenced || (!line.trim() && !isLast)) paragraph = block = place + 1;
    else if (BLOCK_START.test(line) || TABLE_ROW.test(line)) block = place;
  }
  if (isFenced) return text;

  const head = tableHeadOf(lines.slice(paragraph));
  if (head !== null) return lines.slice(0, paragraph + head).join('\n');
  const before = lines
    .slice(0, block)
    .map((line) => `${line}\n`)
    .join('');
  const end = lines.slice(block).join('\n');
  const known = end.replace(UNKNOWN_LINE, '').replace(LAST_MARKS, '');
  const cell = TABLE_ROW.test(known) ? known.slice(known.lastIndexOf('|')) : known;
  const closing = closingMarks(cell);
  return before + (closing ? known.trimEnd() + closing : known);
}
