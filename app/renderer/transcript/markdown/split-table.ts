import type { TextPiece } from './split-text';

/** Splits a very long table into several tables that look like a single one. */

const ROWS_PER_PIECE = 10;
const MOST_COLUMNS = 6;
const LONG_TABLE = 100_000;

/** Matches the line between the header and the rows of a table. */
const RULE = /^(?=.*\|)(?=.*-)[ \t|:-]+$/;
const BETWEEN_CELLS = /(?<!\\)\|/;

const SAMPLE = 200;
/** The minimum and maximum width of a column's content, and the padding that is added to it, in characters. */
const [NARROWEST, WIDEST, PADDING] = [8, 40, 8];

function columnWidths(rows: readonly string[], count: number): string {
  const cells = rows.slice(0, SAMPLE).map((row) => row.replace(/^\s*\|/, '').split(BETWEEN_CELLS));
  const widths = Array.from({ length: count }, (_, column) => {
    const lengths = cells.map((row) => row[column]?.trim().length ?? 0);
    return Math.min(Math.max(...lengths, NARROWEST), WIDEST) + PADDING;
  });
  const whole = widths.reduce((sum, width) => sum + width);
  return widths.map((width) => `${(100 * width) / whole}%`).join(' ');
}

/**
 * Splits a table into pieces of a few rows each. Keeps a table with many columns in one piece, or returns null if that
 * piece would be too long. Also returns null if the lines aren't a table.
 */
export function splitTableByRows(lines: readonly string[]): TextPiece[] | null {
  const ruleIndex = lines.slice(0, 4).findIndex((line) => RULE.test(line));
  if (ruleIndex < 1) return null;
  const headerLines = lines.slice(0, ruleIndex);
  const rule = lines[ruleIndex] ?? '';
  const rows = lines.slice(ruleIndex + 1);
  const columnCount = rule.match(/-+/g)?.length ?? 0;
  if (columnCount > MOST_COLUMNS) {
    const text = `${lines.join('\n')}\n`;
    return text.length < LONG_TABLE ? [{ text }] : null;
  }

  const columns = columnWidths(rows, columnCount);
  // A long table is split into several tables. In markdown, each of them needs a header, so all but the first get this
  // empty one.
  const emptyHeader = `|${' |'.repeat(columnCount)}`;
  const pieces: TextPiece[] = [];
  for (let firstRow = 0; firstRow < rows.length; firstRow += ROWS_PER_PIECE) {
    const pieceHeader = firstRow === 0 ? headerLines : [emptyHeader];
    const pieceRows = rows.slice(firstRow, firstRow + ROWS_PER_PIECE);
    pieces.push({ text: [...pieceHeader, rule, ...pieceRows, ''].join('\n'), columns });
  }
  return pieces;
}
