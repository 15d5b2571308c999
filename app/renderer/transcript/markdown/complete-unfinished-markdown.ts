import { UNSPACED } from '../../../../base/common/unspaced-scripts';
import { createFenceFinder } from './normalize-markdown';

/** Matches an incomplete last line that may become a rule, a list item or the underline of a heading. */
const UNKNOWN_LINE = /(?<![^\n])[ \t]*[-=+]+$/;
/** Matches formatting marks at the end of the text. Their meaning is unclear until more characters follow. */
const LAST_MARKS = /[*_~`\\]+$/;

const BLOCK_START = /^\s*(?:(?:[-*+•]|\d+[.)])\s|#{1,6}\s|>)/;
const TABLE_ROW = /^\s*\|/;
const TABLE_RULE = /^[\s|:-]*$/;

const MARKS = /\\.|`+|\*+|_+|~+/gs;
const BEFORE_OPENING = new RegExp(`^$|[\\s([{"'“‘«—–*_~>]|${UNSPACED}`, 'u');
const WORD = /[\p{L}\p{N}_]/u;
/** If more marks than this are open, they are treated as plain text. */
const MOST_OPEN = 6;

/** Returns the marks that close all open formatting of a paragraph, innermost first. */
function closingMarks(text: string): string {
  const open: string[] = [];
  MARKS.lastIndex = 0;
  for (let match = MARKS.exec(text); match; match = MARKS.exec(text)) {
    let [mark] = match;
    const [sign = ''] = mark;
    const characterBefore = text.charAt(match.index - 1);
    const characterAfter = text.charAt(MARKS.lastIndex);
    if (sign === '`') {
      const closing = new RegExp(`(?<!\`)${mark}(?!\`)`, 'g');
      closing.lastIndex = MARKS.lastIndex;
      if (!closing.test(text)) return [mark, ...open].join('');
      MARKS.lastIndex = closing.lastIndex;
      continue;
    }
    if (sign === '\\' || (sign === '~' && mark !== '~~')) continue;

    const index = open.findIndex((openMark) => openMark.startsWith(sign));
    if (index >= 0 && /\S/.test(characterBefore) && !(sign === '_' && WORD.test(characterAfter))) {
      const [left = ''] = open.splice(0, index + 1).slice(-1);
      if (left.length > mark.length) open.unshift(left.slice(mark.length));
      mark = mark.slice(left.length);
    }
    const isOpening =
      BEFORE_OPENING.test(characterBefore) ||
      (mark.length > 1 && sign !== '_' && /\p{L}/u.test(characterBefore));
    if (mark && isOpening && /\S/.test(characterAfter)) open.unshift(mark);
    if (open.length > MOST_OPEN) return '';
  }
  return open.join('');
}

/**
 * Returns the index of a table's first line if the second line is still missing or incomplete. Only the second line
 * shows that this is a table. Returns null if there is no such table.
 */
function findUnfinishedTable(lines: readonly string[]): number | null {
  const isWhole = lines.at(-1) === '';
  const written = isWhole ? lines.slice(0, -1) : lines;
  const head = written.findLastIndex((line) => !TABLE_ROW.test(line)) + 1;
  const [, second, third] = written.slice(head);
  const isAwaited = second === undefined || (!third && !isWhole && TABLE_RULE.test(second));
  return head < written.length && isAwaited ? head : null;
}

/**
 * Changes the end of a text that is still arriving, so that it is rendered like the finished text. Closes open
 * formatting, and removes characters whose meaning depends on what follows. Otherwise, the user would see markdown
 * characters for a moment.
 */
export function completeUnfinishedMarkdown(text: string): string {
  const lines = text.split('\n');
  const fences = createFenceFinder();
  let paragraph = 0;
  let block = 0;
  let isFenced = false;
  for (const [lineIndex, line] of lines.entries()) {
    isFenced = fences.isFenced(line);
    const isLast = lineIndex === lines.length - 1;
    if (isFenced || (!line.trim() && !isLast)) paragraph = block = lineIndex + 1;
    else if (BLOCK_START.test(line) || TABLE_ROW.test(line)) block = lineIndex;
  }
  if (isFenced) return text;

  const head = findUnfinishedTable(lines.slice(paragraph));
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
