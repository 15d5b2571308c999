/**
 * Keeps the process running after its output was closed, for example by `| head` or because the terminal was closed.
 * Without an error listener, the next line that the process prints would end it.
 */
export function preventCrashWhenStandardOutputCloses(): void {
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
}
