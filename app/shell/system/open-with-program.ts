import { spawn } from 'node:child_process';

/**
 * The time after which opening counts as successful, even if the program is still running. Some programs run until the
 * user closes them.
 */
const ASSUME_SUCCESS_AFTER_MS = 4000;
/** How long after its start a program can still report a failure. Programs may take long to fail on a busy computer. */
const LATEST_FAILURE_MS = 30_000;

/**
 * Opens something for the user with another program, which keeps running after this process has ended. Rejects if the
 * program can't be started or fails within four seconds. Calls `onFailureAfterStart` if it fails later, but within 30
 * seconds. Error messages contain `openedItemName`, for example "your browser".
 */
export function openWithProgram(
  program: string,
  programArguments: string[],
  openedItemName = 'it',
  additionalEnv: Record<string, string> = {},
  onFailureAfterStart: () => void = () => {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, programArguments, {
      detached: true,
      stdio: 'ignore',
      env: { ...process.env, ...additionalEnv },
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
      if (hasResolved && code && Date.now() - startedAt < LATEST_FAILURE_MS) onFailureAfterStart();
      // If the time limit has already resolved the promise, this call does nothing.
      if (code === 0) resolve();
      else
        reject(
          new Error(
            `The system could not open ${openedItemName} (${program} exited with code ${code}).`,
          ),
        );
    });
    child.unref();
  });
}
