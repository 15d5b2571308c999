import { hkdfSync, randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import Database from 'libsql';
import { ensurePrivateDirectory, writePrivateFileAtomically } from '../../app/main/private-file';

/** Another process of the service works on this folder. */
export class DataFolderInUse extends Error {}

export interface DataFolder {
  database: Database.Database;
  keyFor(purpose: string): Uint8Array;
  close(): void;
}

async function readOrNull(path: string): Promise<string | null> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/**
 * Opens the folder for this process alone: the database's own lock keeps a second one out, and the
 * system lifts it when this process ends, however it ends.
 */
export async function openDataFolder(folder: string): Promise<DataFolder> {
  await ensurePrivateDirectory(folder);
  const database = new Database(join(folder, 'cloud.db'));
  try {
    database.pragma('locking_mode = EXCLUSIVE');
    database.pragma('journal_mode = WAL');
    database.pragma('synchronous = FULL');
    database.pragma('foreign_keys = ON');
    // The lock is taken with the first write.
    database.exec('BEGIN EXCLUSIVE; CREATE TABLE IF NOT EXISTS installation (id); COMMIT');
  } catch (error) {
    database.close();
    if ((error as { code?: string }).code === 'SQLITE_BUSY') throw new DataFolderInUse();
    throw error;
  }
  const keyFile = join(folder, 'signing-key');
  let key = await readOrNull(keyFile);
  if (key === null) {
    key = randomBytes(32).toString('base64url');
    await writePrivateFileAtomically(keyFile, key);
  }
  const master = Buffer.from(key, 'base64url');
  if (master.length !== 32) {
    database.close();
    throw new Error(`The signing key in ${keyFile} is damaged.`);
  }
  return {
    database,
    keyFor: (purpose) => new Uint8Array(hkdfSync('sha256', master, '', purpose, 32)),
    close: () => database.close(),
  };
}

const portFile = (folder: string) => join(folder, 'port');

/** The port that this folder's service has had since its first start. */
export async function storedPort(folder: string): Promise<number | null> {
  const port = Number(await readOrNull(portFile(folder)));
  return Number.isInteger(port) && port > 0 && port < 65536 ? port : null;
}

export const storePort = (folder: string, port: number) =>
  writePrivateFileAtomically(portFile(folder), String(port));
