import { statSync } from 'node:fs';
import Database from 'libsql';
import { MIGRATION_STEPS } from './migration-steps';

const START_WAITS_MS = 5_000;
const DAMAGED = ['SQLITE_CORRUPT', 'SQLITE_NOTADB'];

const damaged = (path: string, cause?: unknown) =>
  new Error(
    // What SQLite has noted beside the file would damage a copy in its place, too.
    `The chats and settings in ${path} are damaged. Move that file away, and ${path}-wal with it. Then put a copy from before in its place, or begin without them.`,
    { cause },
  );

/** SQLite takes an empty file for a new database, and deletes what it has noted beside it. */
export function refuseEmptyDatabase(path: string): void {
  if (statSync(path, { throwIfNoEntry: false })?.size === 0) throw damaged(path);
}

/** Opens the service's database, and first brings the data of an earlier build forward. */
export function openDatabase(path: string, steps = MIGRATION_STEPS): Database.Database {
  const database = new Database(path);
  try {
    // Nobody is kept waiting yet.
    database.pragma(`busy_timeout = ${START_WAITS_MS}`);
    const [{ user_version: taken }] = database.pragma('user_version') as [{ user_version: number }];
    if (taken > steps.length) {
      throw new Error(
        `A newer version of the application has changed the data in ${path}, which this version cannot read. Please start the newer version.`,
      );
    }
    database.pragma('journal_mode = WAL');
    database.pragma('synchronous = FULL');
    // A step may have to build a table anew, and must not take the rows along that refer to the old one.
    database.pragma('foreign_keys = OFF');
    for (const [index, step] of steps.entries()) {
      if (index >= taken) take(database, step, index + 1);
    }
    database.pragma('foreign_keys = ON');
    letFailuresThrough(database);
    return database;
  } catch (error) {
    database.close();
    if (!DAMAGED.includes((error as { code?: string }).code ?? '')) throw error;
    throw damaged(path, error);
  }
}

/**
 * A full disk ends a transaction by itself. The package would roll it back all the same, and tell only
 * that this has failed.
 */
function letFailuresThrough(database: Database.Database): void {
  const exec = database.exec.bind(database);
  database.exec = (sql) => (sql === 'ROLLBACK' && !database.inTransaction ? database : exec(sql));
}

function take(database: Database.Database, step: string, number: number): void {
  database.exec('BEGIN IMMEDIATE');
  try {
    database.exec(step);
    database.pragma(`user_version = ${number}`);
    database.exec('COMMIT');
  } catch (error) {
    // A full disk has ended the transaction already.
    if (database.inTransaction) database.exec('ROLLBACK');
    throw error;
  }
}
