/**
 * Says one line to the person who started the application. The start script shows it, and keeps all
 * other output in a log file.
 */
export function tellStarter(line: string, log: (line: string) => void = console.info): void {
  log(line);
  // Who does not listen any more needs no answer.
  if (process.connected) process.send?.({ line }, undefined, undefined, () => {});
}
