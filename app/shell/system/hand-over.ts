import { spawn } from 'node:child_process';

/** Some programs stay as long as what they opened; after this they have taken it. */
const TAKEN_AFTER_MS = 4000;
/** On a busy computer it can take them longer to fail. What ends after this had opened something. */
const FAILS_WITHIN_MS = 30_000;

/**
 * Starts a program that opens something for the user, as a process that outlives this one. Fails
 * when the program cannot be started or soon says that it failed; `failLate` hears of it where that took longer.
 */
export function handOver(
  program: string,
  parameters: string[],
  what = 'it',
  env: Record<string, string> = {},
  failLate: () => void = () => {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, parameters, {
      detached: true,
      stdio: 'ignore',
      env: { ...process.env, ...env },
    });
    const startedAt = Date.now();
    let isTaken = false;
    const timer = setTimeout(() => {
      isTaken = true;
      resolve();
    }, TAKEN_AFTER_MS);
    child.once('error', ({ code, message }: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      reject(new Error(code === 'ENOENT' ? `The program ${program} is not installed.` : message));
    });
    child.once('exit', (code) => {
      clearTimeout(timer);
      if (isTaken && code && Date.now() - startedAt < FAILS_WITHIN_MS) failLate();
      if (code === 0) resolve();
      else
        reject(
          new Error(`The system could not open ${what} (${program} ended with code ${code}).`),
        );
    });
    child.unref();
  });
}
