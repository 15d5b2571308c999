/** Matches the escape sequences with which programs set colors or move the cursor of a terminal. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences begin with a control character
const TERMINAL_CODES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-Z\\-_])/g;

/**
 * Returns the part of a line that stays visible. Programs print a carriage return to overwrite the line, for example in
 * a progress bar.
 */
const getFinalText = (line: string) =>
  line.includes('\r') ? (line.replace(/\r+$/, '').split('\r').at(-1) ?? '') : line;

const readableLines = (log: string): string[] =>
  log.replace(TERMINAL_CODES, '').trimEnd().split('\n').map(getFinalText);

/** Removes terminal escape sequences and overwritten text from a log, and returns the result. */
export const convertTerminalOutputToPlainText = (terminalOutput: string): string =>
  readableLines(terminalOutput).join('\n');

/** Splits a log into rows of at most `columns` characters. */
export function splitLogIntoRows(log: string, columns: number): string[] {
  const rows: string[] = [];
  for (const line of readableLines(log)) {
    for (let from = 0; from === 0 || from < line.length; from += columns) {
      rows.push(line.slice(from, from + columns));
    }
  }
  return rows;
}
