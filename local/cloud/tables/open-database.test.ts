/*
 * Runs `openDatabase` against real database files: an SQL dump of earlier data is loaded over a
 * plain connection, then opened with the current or a changed list of migration steps. One suite
 * checks the result through the service's HTTP routes, the next one reads rows and raw file bytes,
 * and the last test uses an in-memory database. Tests that append steps depend on `user_version`,
 * which counts the steps that have finished.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'libsql';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { startTestService } from '../test-service';
import { MIGRATION_STEPS } from './migration-steps';
import { openDatabase } from './open-database';

const EARLIER_BUILD = readFileSync(join(import.meta.dirname, 'earlier-build.sql'), 'utf8');

/**
 * Connects without `openDatabase`, so no migration step runs and `user_version` changes only if
 * the SQL sets it. The connection is closed before the file is opened again or its bytes are read.
 */
function fill(path: string, sql: string) {
  const database = new Database(path);
  database.exec(sql);
  database.close();
}

describe('data of an earlier build', () => {
  it('is migrated without losing anything', async () => {
    const service = await startTestService((folder) =>
      fill(join(folder, 'cloud.db'), EARLIER_BUILD),
    );
    try {
      const host = await service.signIn('host');
      const { conversations } = await host.json<{ conversations: { id: string; title: string }[] }>(
        'GET',
        '/chat/conversations',
      );
      // The order matters here, not only the titles. The umlauts, and the Cyrillic text below,
      // would also reveal an encoding error.
      expect(conversations.map(({ title }) => title)).toEqual([
        'Größere Schrift',
        'Wie groß ist die Übersicht?',
      ]);
      const { messages } = await host.json<{ messages: { content: string }[] }>(
        'GET',
        `/chat/conversations/${conversations[1]?.id}/messages`,
      );
      expect(messages.map(({ content }) => content)).toEqual([
        'Wie groß ist die Übersicht?',
        'The overview holds twelve ÄNDERUNGEN.',
        'Name the harbour master',
        'Нина Петрова',
      ]);
    } finally {
      await service.close();
    }
  });
});

describe('a database', () => {
  let folder: string;
  let path: string;
  // Each test gets its own folder, because the tests migrate, overwrite or damage the file.
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'cloud-tables-'));
    path = join(folder, 'cloud.db');
    fill(path, EARLIER_BUILD);
  });
  afterEach(() => rmSync(folder, { recursive: true }));

  const count = (database: Database.Database, table: string) =>
    database.prepare(`SELECT count(*) AS rows FROM ${table}`).get() as { rows: number };

  it('runs each migration step once, and undoes a failed one', () => {
    const add = 'ALTER TABLE projects ADD COLUMN motto TEXT';
    const broken = 'DELETE FROM projects; INSERT INTO nowhere VALUES (1)';
    // `add` commits in its own transaction before `broken` starts. In `broken`, the DELETE
    // succeeds and the INSERT then fails, so the rollback has to bring the project back.
    expect(() => openDatabase(path, [...MIGRATION_STEPS, add, broken])).toThrow('nowhere');
    // `user_version` already counts `add`, so this call runs no step. Running `add` again would
    // fail, because the column `motto` exists.
    const database = openDatabase(path, [...MIGRATION_STEPS, add]);
    expect(database.prepare('SELECT name, motto FROM projects').get()).toMatchObject({
      name: 'Harbour',
      motto: null,
    });
    database.close();
  });

  it('keeps rows that reference a table while a migration recreates that table', () => {
    const rebuild = `
      CREATE TABLE next AS SELECT * FROM conversations;
      DROP TABLE conversations;
      ALTER TABLE next RENAME TO conversations;
    `;
    // If foreign keys were on, DROP TABLE would first delete the table's rows and so trigger the
    // ON DELETE actions of tables that refer to it. The collaborator's row survives because
    // `openDatabase` turns them off while steps run.
    const database = openDatabase(path, [...MIGRATION_STEPS, rebuild]);
    expect(count(database, 'conversation_collaborators')).toMatchObject({ rows: 1 });
    database.close();
  });

  it('is upgraded so that existing chats no longer use the model “Rehearsal (no AI)”', () => {
    const before = MIGRATION_STEPS.findIndex((step) => step.includes('vostrel_rehearsal'));
    // Each call opens the database with all steps, so it also runs those that are still pending
    // before it reads the models.
    const models = () => {
      const database = openDatabase(path);
      const rows = database.prepare('SELECT model_selection AS model FROM conversations').all();
      database.close();
      return (rows as { model: string | null }[]).map(({ model }) => model);
    };
    // Stops just before the step that removes the rehearsal model. If that step had index 5, steps
    // 0 to 4 would run and `user_version` would be 5.
    openDatabase(path, MIGRATION_STEPS.slice(0, before)).close();
    const opus = '{"provider":"anthropic","model_id":"opus"}';
    const rehearsal = '{"provider":"openrouter","model_id":"vostrel_rehearsal"}';
    fill(path, `UPDATE conversations SET model_selection = '${rehearsal}'`);
    fill(path, `UPDATE conversations SET model_selection = '${opus}' WHERE rowid = 1`);
    // The step sets the rehearsal model to null and leaves other choices alone.
    expect(new Set(models())).toEqual(new Set([opus, null]));
    // The step has been counted by now, so the same value stays if it is written after the
    // upgrade.
    fill(path, `UPDATE conversations SET model_selection = '${rehearsal}'`);
    expect(new Set(models())).toEqual(new Set([rehearsal]));
  });

  it('is refused and left unchanged if a newer version has created it', () => {
    // The extra step makes `user_version` one higher than the number of steps that the next call
    // knows. That call must throw before it changes the journal mode, or the bytes would differ.
    openDatabase(path, [...MIGRATION_STEPS, 'CREATE TABLE later (id)']).close();
    const before = readFileSync(path);
    expect(() => openDatabase(path)).toThrow('Start the newer version.');
    expect(readFileSync(path).equals(before)).toBe(true);
  });

  it('is left unchanged if it is damaged, and the error names its file', () => {
    openDatabase(path).close();
    const file = `${path}-damaged`;
    // VACUUM INTO writes a complete copy into one file, so the test can damage it without a -wal
    // file that belongs to it.
    fill(path, `VACUUM INTO '${file}'`);
    // The first variant keeps the start of a real database but lacks the rest. The second has no
    // SQLite header at all.
    for (const damaged of [readFileSync(file).subarray(0, 9000), Buffer.alloc(9000, 'x')]) {
      writeFileSync(file, damaged);
      expect(() => openDatabase(file)).toThrow(`${file} are damaged`);
      expect(readFileSync(file).equals(damaged)).toBe(true);
    }
  });
});

it('a full disk is reported as such, even inside a transaction', () => {
  const database = openDatabase(':memory:', ['CREATE TABLE texts (text TEXT)']);
  // The limit is set after the migration, so the table itself still fits. With SQLite's default
  // page size of 4096 bytes, 10 pages hold 40,960 bytes, too few for the second text.
  database.pragma('max_page_count = 10');
  const add = database.transaction(() => {
    database.prepare('INSERT INTO texts VALUES (?)').run('first');
    database.prepare('INSERT INTO texts VALUES (?)').run('x'.repeat(100_000));
  });
  // SQLite may have ended the transaction by the time the library sends its ROLLBACK. The original
  // code arrives here only if that ROLLBACK doesn't throw an error of its own.
  expect(add).toThrow(expect.objectContaining({ code: 'SQLITE_FULL' }));
  expect(database.prepare('SELECT * FROM texts').all()).toEqual([]);
  database.close();
});
