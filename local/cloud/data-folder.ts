import { hkdfSync, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import Database from 'libsql';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../base/node/private-file';
import { readStoredPort } from './stored-port';
import { openDatabase, refuseEmptyDatabase } from './tables/open-database';

/** Another process of the service works on this folder. */
export class DataFolderInUse extends Error {}

export interface DataFolder {
  database: Database.Database;
  keyFor(purpose: string): Uint8Array;
  close(): void;
}

/**
 * Keeps a second process out of the folder. The lock is a transaction that stays open: the system ends it
 * with this process, however that ends.
 */
function lockFolder(folder: string): { release(): void } {
  const lock = new Database(join(folder, 'lock.db'));
  try {
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    throw (error as { code?: string }).code === 'SQLITE_BUSY' ? new DataFolderInUse() : error;
  }
  return {
    release() {
      lock.exec('ROLLBACK');
      lock.close();
    },
  };
}

/** Nobody but the folder's own user can read it. */
export const getKeyFilePath = (folder: string) => join(folder, 'signing-key');

const deriveKey = (key: Buffer, purpose: string) =>
  new Uint8Array(hkdfSync('sha256', key, '', purpose, 32));

/**
 * Proves to a service that runs on this folder that the asking process may read it, and so belongs to
 * the same user. Null before the folder's first start.
 */
export async function createOwnerProof(folder: string): Promise<string | null> {
  const text = await readFileIfPresent(getKeyFilePath(folder));
  if (text === null) return null;
  return Buffer.from(deriveKey(Buffer.from(text, 'base64url'), 'owner')).toString('base64url');
}

async function readKey(folder: string): Promise<Buffer> {
  const path = getKeyFilePath(folder);
  let text = await readFileIfPresent(path);
  if (text === null) {
    text = randomBytes(32).toString('base64url');
    await writePrivateFileAtomically(path, text);
  }
  const key = Buffer.from(text, 'base64url');
  if (key.length !== 32) {
    throw new Error(
      `The key in ${path} is damaged. Put a copy from before in its place, or move it away: then everybody signs in again, and published apps need their values anew.`,
    );
  }
  return key;
}

export async function openDataFolder(folder: string): Promise<DataFolder> {
  await ensurePrivateDirectory(folder);
  const lock = lockFolder(folder);
  try {
    const key = await readKey(folder);
    const path = join(folder, 'cloud.db');
    // A first start that was cut short may have left it empty, but then it had no port yet.
    if ((await readStoredPort(folder)) !== null) refuseEmptyDatabase(path);
    const database = openDatabase(path);
    return {
      database,
      keyFor: (purpose) => deriveKey(key, purpose),
      close() {
        database.close();
        lock.release();
      },
    };
  } catch (error) {
    lock.release();
    throw error;
  }
}
