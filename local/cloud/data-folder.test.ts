/*
 * Checks how opening the storage treats an empty database file, first in a new folder and then in
 * the same folder once it contains a port.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { openServiceStorage } from './data-folder';

it('an empty database file is reported as damaged, unless the cloud service is starting for the first time', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const database = join(folder, 'cloud.db');
  writeFileSync(database, '');
  (await openServiceStorage(folder)).close();

  writeFileSync(join(folder, 'port'), '21234');
  writeFileSync(database, '');
  writeFileSync(`${database}-wal`, 'the last chats');
  await expect(openServiceStorage(folder)).rejects.toThrow(`${database} are damaged`);
  // SQLite can discard a WAL file when it opens an empty database, so the refusal must come before
  // the database is opened.
  expect(readFileSync(`${database}-wal`, 'utf8')).toBe('the last chats');
});
