/** Colours and movements of a terminal, which mean nothing here. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: those are what it looks for
const TERMINAL_CODES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-Z\\-_])/g;

/** What stands on a line in the end: a progress bar writes it anew each time. */
const lastWriting = (line: string) =>
  line.includes('\r') ? (line.replace(/\r+$/, '').split('\r').at(-1) ?? '') : line;

const readableLines = (log: string): string[] =>
  log.replace(TERMINAL_CODES, '').trimEnd().split('\n').map(lastWriting);

/** A log as it would be read in a terminal. */
export const readableLog = (log: string): string => readableLines(log).join('\n');

/** A log in rows of equal height, none of them wider than the place for it. */
export function logRows(log: string, columns: number): string[] {
  const rows: string[] = [];
  for (const line of readableLines(log)) {
    for (let from = 0; from === 0 || from < line.length; from += columns) {
      rows.push(line.slice(from, from + columns));
    }
  }
  return rows;
}
