import { randomBytes } from 'node:crypto';
import { mkdir, readFile, rename, rm, rmdir, stat, writeFile } from 'node:fs/promises';
import { hostname, uptime } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isAlive } from '../../../../../../base/node/is-alive';
import { readFileIfPresent } from '../../../../../../base/node/private-file';

const CHECKPOINT_LOCK_FILE = 'vostrel-checkpoint.lock';
/** What is named so belongs to one checkpoint, and the next one removes what is left of it. */
export const WORK_PREFIX = 'vostrel-checkpoint-';

const PATIENCE_MS = 2000;
const POLL_MS = 25;
const STALE_MS = 30 * 60_000;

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
    // It is there for an instant only: whoever left it was ended in that instant.
    if ((await ageOf(guard)) >= STALE_MS) await rmdir(guard).catch(() => {});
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
  if (!/^[1-9]\d*$/.test(pid)) return;
  const age = await ageOf(lock);
  // After a restart of the computer the number may be another program's.
  const isGone = !isAlive(Number(pid)) || age > uptime() * 1000;
  // Of another computer's processes, which share the folder, nothing is known here.
  if (isGone && (host === hostname() || age >= STALE_MS)) await rm(lock, { force: true });
}

async function until(step: () => Promise<boolean>, failure: string): Promise<void> {
  const end = Date.now() + PATIENCE_MS;
  while (!(await step())) {
    if (Date.now() >= end) throw new Error(failure);
    await wait(POLL_MS);
  }
}

/** Keeps other processes out of the repository of checkpoints until the answer is called. */
export async function acquireStoreLock(repository: string): Promise<() => Promise<void>> {
  const lock = join(repository, CHECKPOINT_LOCK_FILE);
  const mark = randomBytes(8).toString('hex');
  const token = `${process.pid} ${new Date().toISOString()} ${mark} ${hostname()}\n`;
  const take = async () => {
    await breakStaleLock(lock);
    if ((await readFileIfPresent(lock)) !== null) return false;
    // Whole or not at all: nobody could break a lock that names no process.
    const draft = join(repository, `${WORK_PREFIX}${mark}`);
    try {
      await writeFile(draft, token, { mode: 0o600 });
      await rename(draft, lock);
      return true;
    } catch (error) {
      await rm(draft, { force: true });
      throw error;
    }
  };
  await until(
    () => inTransition(lock, take),
    'Another checkpoint is already running for this project.',
  );

  const giveBack = async () => {
    const content = await readFile(lock, 'utf8').catch(() => null);
    if (content === token) await rm(lock, { force: true });
    return true;
  };
  return () =>
    until(
      () => inTransition(lock, giveBack),
      'Checkpoint lock recovery is required; close Vostrel before removing the transition guard.',
    );
}
