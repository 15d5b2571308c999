import { spawn } from 'node:child_process';

/** The time after which a program that is still running counts as successful. Some run until the user closes them. */
const ASSUME_SUCCESS_AFTER_MS = 4000;
/** The time within which an error still counts as a failure to open. On a busy computer, failing can take long. */
const LATEST_FAILURE_MS = 30_000;

/**
 * Starts a program that opens something for the user, and keeps it running after this process has ended.
 * Rejects if the program can't be started or fails within four seconds. If it fails later, but within 30
 * seconds, `onLateFailure` is called. `target` is what the error message says could not be opened.
 */
export function openWithProgram(
  program: string,
  parameters: string[],
  target = 'it',
  env: Record<string, string> = {},
  onLateFailure: () => void = () => {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, parameters, {
      detached: true,
      stdio: 'ignore',
      env: { ...process.env, ...env },
    });
    const startedAt = Date.now();
    let hasResolved = false;
    const timer = setTimeout(() => {
      hasResolved = true;
      resolve();
    }, ASSUME_SUCCESS_AFTER_MS);
    child.once('error', ({ code, message }: NodeJS.ErrnoException) => {
      clearTimeout(timer);
      reject(new Error(code === 'ENOENT' ? `The program ${program} is not installed.` : message));
    });
    child.once('exit', (code) => {
      clearTimeout(timer);
      if (hasResolved && code && Date.now() - startedAt < LATEST_FAILURE_MS) onLateFailure();
      if (code === 0) resolve();
      else
        reject(
          new Error(`The system could not open ${target} (${program} ended with code ${code}).`),
        );
    });
    child.unref();
  });
}
