/**
 * Lets the process work on when nobody reads its output any more: after `| head`, or when the terminal
 * has gone. Without a listener, the next line that it writes would end it.
 */
export function surviveClosedOutput(): void {
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
}
