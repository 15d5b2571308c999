import { UNSPACED } from '../../../../base/common/unspaced-scripts';
import { createCodeFenceFinder } from './normalize-markdown';

/** Matches an incomplete last line that may become a horizontal rule, a list item or the underline of a heading. */
const UNKNOWN_LINE = /(?<![^\n])[ \t]*[-=+]+$/;
/** Matches formatting marks at the end of the text. Their meaning is unclear until more characters follow. */
const LAST_MARKS = /[*_~`\\]+$/;

const BLOCK_START = /^\s*(?:(?:[-*+•]|\d+[.)])\s|#{1,6}\s|>)/;
const TABLE_ROW = /^\s*\|/;
const TABLE_RULE = /^[\s|:-]*$/;

const MARKS = /\\.|`+|\*+|_+|~+/gs;
const BEFORE_OPENING = new RegExp(`^$|[\\s([{"'“‘«—–*_~>]|${UNSPACED}`, 'u');
const WORD = /[\p{L}\p{N}_]/u;
const MOST_OPEN = 6;

/** Returns the missing closing delimiters of an unfinished paragraph, such as `**`. */
function closingMarks(text: string): string {
  /** The marks that haven't been closed yet, beginning with the innermost one. */
  const openMarks: string[] = [];
  MARKS.lastIndex = 0;
  for (let match = MARKS.exec(text); match; match = MARKS.exec(text)) {
    let [mark] = match;
    const character = mark.charAt(0);
    const characterBefore = text.charAt(match.index - 1);
    const characterAfter = text.charAt(MARKS.lastIndex);

    if (character === '`') {
      const closingMark = new RegExp(`(?<!\`)${mark}(?!\`)`, 'g');
      closingMark.lastIndex = MARKS.lastIndex;
      const isCodeClosed = closingMark.test(text);
      if (!isCodeClosed) return [mark, ...openMarks].join('');
      MARKS.lastIndex = closingMark.lastIndex;
      continue;
    }
    const isPlainText = character === '\\' || (character === '~' && mark !== '~~');
    if (isPlainText) continue;

    const isWithinWord = character === '_' && WORD.test(characterAfter);
    const canClose = /\S/.test(characterBefore) && !isWithinWord;
    const openIndex = openMarks.findIndex((openMark) => openMark.startsWith(character));
    // Closes the innermost open mark with the same character, and all marks within it. If only a part of the open mark
    // is closed, as by the `**` in `***bold** italic*`, the rest stays open.
    if (canClose && openIndex >= 0) {
      const openMark = openMarks[openIndex] ?? '';
      openMarks.splice(0, openIndex + 1);
      if (openMark.length > mark.length) openMarks.unshift(openMark.slice(mark.length));
      mark = mark.slice(openMark.length);
    }

    // Unlike `*` and `_`, the marks `**` and `~~` can begin formatting in the middle of a word.
    const canOpenWithinWord = mark.length > 1 && character !== '_';
    const canOpen =
      BEFORE_OPENING.test(characterBefore) || (canOpenWithinWord && /\p{L}/u.test(characterBefore));
    if (mark && canOpen && /\S/.test(characterAfter)) openMarks.unshift(mark);
    if (openMarks.length > MOST_OPEN) return '';
  }
  return openMarks.join('');
}

/**
 * Finds a table at the end of the text whose second line is still missing or incomplete. Until that line is complete,
 * the table would be rendered as text. Returns the index of the table's first line, or null if there is no such table.
 */
function findUnfinishedTable(lines: readonly string[]): number | null {
  const endsWithNewline = lines.at(-1) === '';
  const writtenLines = endsWithNewline ? lines.slice(0, -1) : lines;
  const tableStart = writtenLines.findLastIndex((line) => !TABLE_ROW.test(line)) + 1;
  if (tableStart === writtenLines.length) return null;

  const secondLine = writtenLines[tableStart + 1];
  if (secondLine === undefined) return tableStart;
  const isLastLine = !writtenLines[tableStart + 2];
  const isIncomplete = isLastLine && !endsWithNewline && TABLE_RULE.test(secondLine);
  return isIncomplete ? tableStart : null;
}

/**
 * Changes the end of a text that is still arriving, so that it is rendered like the finished text. Closes open
 * formatting, and removes characters whose meaning depends on what follows. Otherwise, the user would see markdown
 * characters for a moment.
 */
export function completeUnfinishedMarkdown(text: string): string {
  const lines = text.split('\n');
  const fences = createCodeFenceFinder();
  let paragraphStart = 0;
  /** The line at which the last list item, heading, quotation, table row or paragraph begins. */
  let blockStart = 0;
  let isFenced = false;
  for (const [index, line] of lines.entries()) {
    isFenced = fences.isFenced(line);
    const isLast = index === lines.length - 1;
    const isBetweenParagraphs = isFenced || (!line.trim() && !isLast);
    if (isBetweenParagraphs) {
      paragraphStart = index + 1;
      blockStart = index + 1;
    } else if (BLOCK_START.test(line) || TABLE_ROW.test(line)) {
      blockStart = index;
    }
  }
  if (isFenced) return text;

  // Hides a table until its second line is complete, because it can't be recognized as a table before.
  const tableStart = findUnfinishedTable(lines.slice(paragraphStart));
  if (tableStart !== null) return lines.slice(0, paragraphStart + tableStart).join('\n');

  const textBefore = lines
    .slice(0, blockStart)
    .map((line) => `${line}\n`)
    .join('');
  const lastBlock = lines.slice(blockStart).join('\n');
  // Removes characters at the end that may become markdown, such as `-` or `*`.
  const clearText = lastBlock.replace(UNKNOWN_LINE, '').replace(LAST_MARKS, '');
  // Looks for unclosed markers. In a table row, only checks the last cell, because formatting never continues into the
  // next cell.
  const lastCell = TABLE_ROW.test(clearText)
    ? clearText.slice(clearText.lastIndexOf('|'))
    : clearText;
  const missingMarks = closingMarks(lastCell);
  return textBefore + (missingMarks ? clearText.trimEnd() + missingMarks : clearText);
}
