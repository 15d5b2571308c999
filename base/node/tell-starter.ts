/**
 * Says one line to the person who started the application. The start script shows it, and keeps all
 * other output in a log file.
 */
export function tellStarter(line: string, log: (line: string) => void = console.info): void {
  log(line);
  send({ line });
}

/** The user has declined the end that the start script had asked for, which may ask again. */
export const tellStarterOfStay = (): void => send({ stays: true });

function send(message: object): void {
  // Who does not listen any more needs no answer.
  if (process.connected) process.send?.(message, undefined, undefined, () => {});
}
