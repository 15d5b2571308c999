import { statSync } from 'node:fs';
import Database from 'libsql';
import { MIGRATION_STEPS } from './migration-steps';

const START_WAITS_MS = 5_000;
const DAMAGED = ['SQLITE_CORRUPT', 'SQLITE_NOTADB'];

const damaged = (path: string, cause?: unknown) =>
  new Error(
    // The message also asks the user to move the -wal file. Otherwise, SQLite would apply the changes in that file to
    // the restored backup.
    `The chats and settings in ${path} are damaged. Move this file and ${path}-wal to another folder. Then restore a backup, or start without your earlier chats and settings.`,
    { cause },
  );

/**
 * Throws an error if the database file is empty. SQLite would create a new database in it, and delete the latest
 * changes, which are in the -wal file.
 */
export function assertDatabaseNotEmpty(path: string): void {
  if (statSync(path, { throwIfNoEntry: false })?.size === 0) throw damaged(path);
}

/** Opens the service's database, and runs new migration steps. */
export function openDatabase(path: string, migrationSteps = MIGRATION_STEPS): Database.Database {
  const database = new Database(path);
  try {
    // Waits long for a locked database, because no request is waiting for the service yet.
    database.pragma(`busy_timeout = ${START_WAITS_MS}`);
    // `user_version` is a number in the database file. It counts the migration steps that have run.
    const [row] = database.pragma('user_version') as [{ user_version: number }];
    const finishedSteps = row.user_version;
    if (finishedSteps > migrationSteps.length) {
      throw new Error(
        `A newer version of Vostrel has changed the data in ${path}. This version cannot read it. Start the newer version.`,
      );
    }
    database.pragma('journal_mode = WAL');
    database.pragma('synchronous = FULL');
    // Turns off foreign keys. Otherwise, a step that rebuilds a table would delete all rows that refer to the old
    // table.
    database.pragma('foreign_keys = OFF');
    for (const [index, step] of migrationSteps.entries()) {
      if (index >= finishedSteps) runStep(database, step, index + 1);
    }
    database.pragma('foreign_keys = ON');
    ignoreFailedRollbacks(database);
    return database;
  } catch (error) {
    database.close();
    const { code = '' } = error as { code?: string };
    throw DAMAGED.includes(code) ? damaged(path, error) : error;
  }
}

/** Doesn't read `inTransaction` if the database is closed, because that would end the whole process. */
const isInTransaction = (database: Database.Database): boolean =>
  database.open && database.inTransaction;

/**
 * Ignores `ROLLBACK` if there is no transaction. If the disk is full, SQLite ends the transaction by itself, so that a
 * `ROLLBACK` fails. This error would hide the original one.
 */
function ignoreFailedRollbacks(database: Database.Database): void {
  const exec = database.exec.bind(database);
  database.exec = (sql) => {
    const isUnnecessary = sql === 'ROLLBACK' && !isInTransaction(database);
    return isUnnecessary ? database : exec(sql);
  };
}

function runStep(database: Database.Database, step: string, number: number): void {
  database.exec('BEGIN IMMEDIATE');
  try {
    database.exec(step);
    database.pragma(`user_version = ${number}`);
    database.exec('COMMIT');
  } catch (error) {
    // Only roll back if a transaction is still open. SQLite ends it by itself if the disk is full.
    if (isInTransaction(database)) database.exec('ROLLBACK');
    throw error;
  }
}
