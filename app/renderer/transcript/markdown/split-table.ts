import type { TextPiece } from './split-text';

/** Splits a very long table into several tables that look like a single one. */

const ROWS_PER_PIECE = 10;
/**
 * The maximum number of columns of a table that is split, because more columns would be too narrow with fixed widths.
 * Wider tables stay whole or, above `LONG_TABLE` characters, are split as text by the caller.
 */
const MOST_COLUMNS = 6;
const LONG_TABLE = 100_000;

/** Matches the line between the header and the rows of a table. */
const RULE = /^(?=.*\|)(?=.*-)[ \t|:-]+$/;
const BETWEEN_CELLS = /(?<!\\)\|/;

const SAMPLE = 200;
/** The widths of columns and their padding, in characters. */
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

export function splitTable(lines: readonly string[]): TextPiece[] | null {
  const headerEnd = lines.slice(0, 4).findIndex((line) => RULE.test(line));
  const [rule = '', ...rows] = lines.slice(headerEnd);
  const count = rule.match(/-+/g)?.length ?? 0;
  if (headerEnd < 1) return null;
  if (count > MOST_COLUMNS) {
    const text = `${lines.join('\n')}\n`;
    return text.length < LONG_TABLE ? [{ text }] : null;
  }

  const columns = columnWidths(rows, count);
  const emptyHeader = `|${' |'.repeat(count)}`;
  const pieces: TextPiece[] = [];
  for (let row = 0; row < rows.length; row += ROWS_PER_PIECE) {
    const header = row > 0 ? [emptyHeader] : lines.slice(0, headerEnd);
    const text = [...header, rule, ...rows.slice(row, row + ROWS_PER_PIECE), ''].join('\n');
    pieces.push({ text, columns });
  }
  return pieces;
}
