import { setTimeout as delay } from 'node:timers/promises';
import type { MiddlewareHandler } from 'hono';
import type Database from 'libsql';
import { ForcedSingleFlight } from '../../base/common/single-flight';
import { CloudError } from './service-module';

/** A write has the whole service wait, so it gives up soon and requests wait before they begin. */
const WRITE_WAITS_MS = 25;
const PAUSE_MS = 75;
const REQUEST_WAITS_MS = 5_000;

const READS = ['GET', 'HEAD', 'OPTIONS'];

/** Another program writes into the database, such as one that makes copies of it. */
export const isDatabaseLockedError = (error: unknown): boolean =>
  String((error as { code?: unknown } | null)?.code).startsWith('SQLITE_BUSY');

export const createDatabaseLockedError = () =>
  new CloudError(
    503,
    'database_locked',
    'Another program is using the service’s data. Please try again in a moment.',
    true,
  );

/** For work that goes on without a request: a moment's lock is no reason to lose it. */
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

/** Lets requests that may write begin once no other program has locked the database. */
export function delayWritesWhileLocked(
  database: Database.Database,
  longestMs = REQUEST_WAITS_MS,
): MiddlewareHandler {
  database.pragma(`busy_timeout = ${WRITE_WAITS_MS}`);
  const waiting = new ForcedSingleFlight<void>();

  function isFree(): boolean {
    try {
      database.exec('BEGIN IMMEDIATE');
      database.exec('ROLLBACK');
      return true;
    } catch (error) {
      if (isDatabaseLockedError(error)) return false;
      throw error;
    }
  }

  async function untilFree(): Promise<void> {
    const deadline = performance.now() + longestMs;
    while (!isFree()) {
      if (performance.now() > deadline) throw createDatabaseLockedError();
      await delay(PAUSE_MS);
    }
  }

  return async (c, next) => {
    if (!READS.includes(c.req.method)) await waiting.run(false, untilFree);
    await next();
  };
}
