import { randomBytes } from 'node:crypto';
import { mkdir, readFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { hostname, uptime } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import { isAlive } from './is-alive';
import { readFileIfPresent } from './private-file';

const PATIENCE_MS = 2000;
const POLL_MS = 25;
const STALE_MS = 30 * 60_000;
/** Within it lie a few steps with small files. */
const LONGEST_TRANSITION_MS = 5000;

const hasCode = (error: unknown, code: string) => (error as NodeJS.ErrnoException).code === code;

const ageOf = (path: string) =>
  stat(path).then(
    ({ mtimeMs }) => Date.now() - mtimeMs,
    () => 0,
  );

/** Looking at the lock and changing it is one step, which no other process divides; false: busy. */
async function inTransition(lock: string, step: () => Promise<boolean>): Promise<boolean> {
  const guard = `${lock}.transition`;
  try {
    await mkdir(guard, { mode: 0o700 });
  } catch (error) {
    if (!hasCode(error, 'EEXIST')) throw error;
    // Whoever left it was ended within it, as happens to those who quit.
    if (Math.abs(await ageOf(guard)) >= LONGEST_TRANSITION_MS) await rmdir(guard).catch(() => {});
    return false;
  }
  try {
    return await step();
  } finally {
    await rmdir(guard).catch(() => {});
  }
}

/** Takes the lock away from a process that is gone. */
async function breakStaleLock(lock: string): Promise<void> {
  const [pid = '', , , host] = ((await readFileIfPresent(lock)) ?? '').trim().split(' ');
  const age = await ageOf(lock);
  if (pid === '' && age > uptime() * 1000) {
    // A power cut has left it empty, and no process.
    await rm(lock, { force: true });
    return;
  }
  if (!/^[1-9]\d*$/.test(pid)) return;
  // After a restart of the computer the number may be another program's.
  const isGone = !isAlive(Number(pid)) || age > uptime() * 1000;
  // Of another computer's processes, which share the folder, nothing is known here.
  if (isGone && (host === hostname() || age >= STALE_MS)) await rm(lock, { force: true });
}

async function until(step: () => Promise<boolean>, patienceMs: number, failure: string) {
  const end = Date.now() + patienceMs;
  while (!(await step())) {
    if (Date.now() >= end) throw new Error(failure);
    await wait(POLL_MS);
  }
}

interface ProcessLockOptions {
  /** What the lock's file is called until it is whole; a mark of its own is added. */
  draft?: string;
  /** How long to wait for another one to finish. */
  patienceMs?: number;
  /** What to say when that has not helped. */
  busy: string;
  /** What to say when the lock can't be given back. */
  stuck: string;
}

/**
 * Keeps other processes, and others in this one, out until the answer is called. The lock of a process
 * that was ended is no lock any more; of a file that names none, nobody can tell.
 */
export async function acquireProcessLock(
  lock: string,
  { draft = `${lock}.`, patienceMs = PATIENCE_MS, busy, stuck }: ProcessLockOptions,
): Promise<() => Promise<void>> {
  const mark = randomBytes(8).toString('hex');
  const token = `${process.pid} ${new Date().toISOString()} ${mark} ${hostname()}\n`;
  const take = async () => {
    await breakStaleLock(lock);
    if ((await readFileIfPresent(lock)) !== null) return false;
    // Whole or not at all: nobody could break a lock that names no process.
    const unfinished = draft + mark;
    try {
      await writeFile(unfinished, token, { mode: 0o600, flush: true });
      await rename(unfinished, lock);
      return true;
    } catch (error) {
      await rm(unfinished, { force: true });
      throw error;
    }
  };
  await until(() => inTransition(lock, take), patienceMs, busy);

  const giveBack = async () => {
    const content = await readFile(lock, 'utf8').catch(() => null);
    if (content === token) await rm(lock, { force: true });
    return true;
  };
  return () => until(() => inTransition(lock, giveBack), PATIENCE_MS, stuck);
}
