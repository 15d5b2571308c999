import type { Piece } from './split-text';

/** A very long table is drawn as several, which look like one. */

const ROWS = 10;
/** Of more, each would be too narrow to read: such a table stays whole, unless it is very long. */
const MOST_COLUMNS = 6;
const LONG_TABLE = 100_000;

/** The line below the header. */
const RULE = /^(?=.*\|)(?=.*-)[ \t|:-]+$/;
const BETWEEN_CELLS = /(?<!\\)\|/;

const SAMPLE = 200;
/** In characters. */
const [NARROWEST, WIDEST, EDGE] = [8, 40, 8];

function columnWidths(rows: readonly string[], count: number): string {
  const cells = rows.slice(0, SAMPLE).map((row) => row.replace(/^\s*\|/, '').split(BETWEEN_CELLS));
  const widths = Array.from({ length: count }, (_, column) => {
    const lengths = cells.map((row) => row[column]?.trim().length ?? 0);
    return Math.min(Math.max(...lengths, NARROWEST), WIDEST) + EDGE;
  });
  const whole = widths.reduce((sum, width) => sum + width);
  return widths.map((width) => `${(100 * width) / whole}%`).join(' ');
}

export function splitTable(lines: readonly string[]): Piece[] | null {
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
  const pieces: Piece[] = [];
  for (let row = 0; row < rows.length; row += ROWS) {
    const header = row > 0 ? [emptyHeader] : lines.slice(0, headerEnd);
    const text = [...header, rule, ...rows.slice(row, row + ROWS), ''].join('\n');
    pieces.push({ text, columns });
  }
  return pieces;
}
