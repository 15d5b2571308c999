import { randomBytes } from 'node:crypto';
import { mkdir, readFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { hostname, uptime } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import { isProcessAlive } from './is-alive';
import { readFileIfPresent } from './private-file';

const TIMEOUT_MS = 2000;
const POLL_MS = 25;
const STALE_MS = 30 * 60_000;
/** The longest time that creating or removing a lock file can take. It consists of a few operations on small files. */
const LONGEST_TRANSITION_MS = 5000;

const hasCode = (error: unknown, code: string) => (error as NodeJS.ErrnoException).code === code;

const ageOf = (path: string) =>
  stat(path).then(
    ({ mtimeMs }) => Date.now() - mtimeMs,
    () => 0,
  );

/**
 * Runs a step that checks and changes the lock, but never at the same time as another process. Returns false if another
 * process is changing the lock at this moment, or if the step returns false.
 */
async function runExclusively(lock: string, step: () => Promise<boolean>): Promise<boolean> {
  const guard = `${lock}.transition`;
  try {
    await mkdir(guard, { mode: 0o700 });
  } catch (error) {
    if (!hasCode(error, 'EEXIST')) throw error;
    // Deletes the guard folder if it is so old that its process must have ended without deleting it. The age can be
    // negative if the clock was set back, so its absolute value is compared.
    if (Math.abs(await ageOf(guard)) >= LONGEST_TRANSITION_MS) await rmdir(guard).catch(() => {});
    return false;
  }
  try {
    return await step();
  } finally {
    await rmdir(guard).catch(() => {});
  }
}

/** Removes the lock if its process has ended. */
async function removeLockOfEndedProcess(lock: string): Promise<void> {
  const content = (await readFileIfPresent(lock)) ?? '';
  // The lock file contains the process ID, the time, a random text and the computer's name, separated by spaces.
  const fields = content.trim().split(' ');
  const [pid = '', host] = [fields[0], fields[3]];
  const age = await ageOf(lock);
  const isOlderThanSystemStart = age > uptime() * 1000;
  if (pid === '' && isOlderThanSystemStart) {
    // The lock file is empty because of a power cut. The process that created it no longer exists, because the computer
    // was restarted after that.
    await rm(lock, { force: true });
    return;
  }
  if (!/^[1-9]\d*$/.test(pid)) return;

  // Also checks the lock's age, because after a restart of the computer, the process ID may belong to another program.
  const hasProcessEnded = !isProcessAlive(Number(pid)) || isOlderThanSystemStart;
  // If the lock was created on another computer, its process can't be checked, so the lock is removed only after a long
  // time.
  const isOwnComputerOrOldLock = host === hostname() || age >= STALE_MS;
  if (hasProcessEnded && isOwnComputerOrOldLock) await rm(lock, { force: true });
}

async function retryUntilTrue(step: () => Promise<boolean>, patienceMs: number, failure: string) {
  const end = Date.now() + patienceMs;
  while (!(await step())) {
    if (Date.now() >= end) throw new Error(failure);
    await wait(POLL_MS);
  }
}

interface ProcessLockOptions {
  /**
   * The lock is first written to a temporary file, and then renamed. This is the path of that file without its random
   * suffix.
   */
  temporaryPathPrefix?: string;
  /** How long to wait until another process releases the lock. */
  timeoutMs?: number;
  /** The error message if another process still holds the lock after the time limit. */
  busyMessage: string;
  releaseFailedMessage: string;
}

/**
 * Acquires a lock that keeps out other processes, and other callers in this process. Returns a function that releases
 * it. A lock whose process has ended is replaced. A lock file with unknown content stays valid, because its process
 * may still be running.
 */
export async function acquireProcessLock(
  lockPath: string,
  {
    temporaryPathPrefix: temporaryLockPathPrefix = `${lockPath}.`,
    timeoutMs = TIMEOUT_MS,
    busyMessage,
    releaseFailedMessage,
  }: ProcessLockOptions,
): Promise<() => Promise<void>> {
  const randomSuffix = randomBytes(8).toString('hex');
  const token = `${process.pid} ${new Date().toISOString()} ${randomSuffix} ${hostname()}\n`;
  const tryToAcquire = async () => {
    await removeLockOfEndedProcess(lockPath);
    if ((await readFileIfPresent(lockPath)) !== null) return false;
    // Writes the lock file under another name first, so that it never exists without its content. A lock without a
    // process ID couldn't be recognized as outdated.
    const unfinished = temporaryLockPathPrefix + randomSuffix;
    try {
      await writeFile(unfinished, token, { mode: 0o600, flush: true });
      await rename(unfinished, lockPath);
      return true;
    } catch (error) {
      await rm(unfinished, { force: true });
      throw error;
    }
  };
  await retryUntilTrue(() => runExclusively(lockPath, tryToAcquire), timeoutMs, busyMessage);

  const release = async () => {
    const content = await readFile(lockPath, 'utf8').catch(() => null);
    if (content === token) await rm(lockPath, { force: true });
    return true;
  };
  return () =>
    retryUntilTrue(() => runExclusively(lockPath, release), TIMEOUT_MS, releaseFailedMessage);
}
