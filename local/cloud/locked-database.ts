import { setTimeout as delay } from 'node:timers/promises';
import type { MiddlewareHandler } from 'hono';
import type Database from 'libsql';
import { ForcedSingleFlight } from '../../base/common/single-flight';
import { CloudError } from './service-module';

/**
 * How long a write waits if another program has locked the database. The time is short, because a waiting write blocks
 * the whole service. `delayWritesWhileLocked` handles longer locks.
 */
const WRITE_WAITS_MS = 25;
const PAUSE_MS = 75;
const REQUEST_WAITS_MS = 5_000;

const READS = ['GET', 'HEAD', 'OPTIONS'];

/** Returns whether an error means that another program is using the database, such as a backup program. */
export const isDatabaseLockedError = (error: unknown): boolean =>
  String((error as { code?: unknown } | null)?.code).startsWith('SQLITE_BUSY');

export const createDatabaseLockedError = () =>
  new CloudError(
    503,
    'database_locked',
    'Another program is using Vostrel’s data. Try again in a moment.',
    true,
  );

/**
 * Repeats a write until the database is no longer locked by another program. Use this for writes that no client would
 * repeat.
 */
export async function retryWhileLocked<Result>(write: () => Result): Promise<Result> {
  for (;;) {
    try {
      return write();
    } catch (error) {
      if (!isDatabaseLockedError(error)) throw error;
      await delay(PAUSE_MS);
    }
  }
}

/** While another program has locked the database, delays all requests that may write. */
export function delayWritesWhileLocked(
  database: Database.Database,
  maxWaitMs = REQUEST_WAITS_MS,
): MiddlewareHandler {
  database.pragma(`busy_timeout = ${WRITE_WAITS_MS}`);
  const unlocking = new ForcedSingleFlight<void>();

  function isUnlocked(): boolean {
    try {
      database.exec('BEGIN IMMEDIATE');
      database.exec('ROLLBACK');
      return true;
    } catch (error) {
      if (isDatabaseLockedError(error)) return false;
      throw error;
    }
  }

  async function waitUntilUnlocked(): Promise<void> {
    const deadline = performance.now() + maxWaitMs;
    while (!isUnlocked()) {
      if (performance.now() > deadline) throw createDatabaseLockedError();
      await delay(PAUSE_MS);
    }
  }

  return async (c, next) => {
    const mayWrite = !READS.includes(c.req.method);
    if (mayWrite) await unlocking.run(false, waitUntilUnlocked);
    await next();
  };
}
