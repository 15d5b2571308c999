/**
 * Shows a line to the person who started the application: logs it, and sends it to the start script, which prints it.
 * The script writes all other output to a log file.
 */
export function writeToLogAndTerminal(
  line: string,
  writeToLog: (line: string) => void = console.info,
): void {
  writeToLog(line);
  send({ line });
}

/**
 * Tells the start script that the application continues to run: the script has asked it to quit, but the user has
 * decided against that.
 */
export const reportCanceledQuitToParentProcess = (): void => send({ stays: true });

function send(message: object): void {
  // Ignores errors, because the start script may have ended in the meantime.
  if (process.connected) process.send?.(message, undefined, undefined, () => {});
}
