import { hkdfSync, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import Database from 'libsql';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../base/node/private-file';
import { readStoredPort } from './stored-port';
import { assertDatabaseNotEmpty, openDatabase } from './tables/open-database';

/** Thrown if another process of the service is already using the data folder. */
export class DataFolderInUse extends Error {}

export interface DataFolder {
  database: Database.Database;
  keyFor(purpose: string): Uint8Array;
  close(): void;
}

/**
 * Prevents a second process from using the data folder. The lock is an open database transaction, so it is released
 * when this process ends, even after a crash.
 */
function lockFolder(folder: string): { release(): void } {
  const lock = new Database(join(folder, 'lock.db'));
  try {
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    const isLocked = (error as { code?: string }).code === 'SQLITE_BUSY';
    throw isLocked ? new DataFolderInUse() : error;
  }
  return {
    release() {
      lock.exec('ROLLBACK');
      lock.close();
    },
  };
}

/**
 * Returns the path of the file that contains the installation's key. Only the owner of the folder can read this file.
 */
export const getSigningKeyFilePath = (dataFolder: string) => join(dataFolder, 'signing-key');

const deriveKey = (key: Buffer, purpose: string) =>
  new Uint8Array(hkdfSync('sha256', key, '', purpose, 32));

/**
 * Returns a secret that is derived from the folder's key file, or null if there is no key file yet. Only the user who
 * started the service can read this file. So the secret proves that a request comes from this user.
 */
export async function deriveSecretFromKeyFile(dataFolder: string): Promise<string | null> {
  const text = await readFileIfPresent(getSigningKeyFilePath(dataFolder));
  if (text === null) return null;
  return Buffer.from(deriveKey(Buffer.from(text, 'base64url'), 'owner')).toString('base64url');
}

/** Reads the key from which all other keys of this installation are derived. Creates it at the first start. */
async function readKey(folder: string): Promise<Buffer> {
  const path = getSigningKeyFilePath(folder);
  let text = await readFileIfPresent(path);
  if (text === null) {
    text = randomBytes(32).toString('base64url');
    await writePrivateFileAtomically(path, text);
  }
  const key = Buffer.from(text, 'base64url');
  if (key.length !== 32) {
    throw new Error(
      `The key file ${path} is damaged. Restore it from a backup, or delete it. If you delete it, everyone has to sign in again, and you have to enter the environment variables of published apps again.`,
    );
  }
  return key;
}

/** Opens the service's data folder with its key and database. Throws `DataFolderInUse` if another process uses it. */
export async function openServiceStorage(folder: string): Promise<DataFolder> {
  await ensurePrivateDirectory(folder);
  const lock = lockFolder(folder);
  try {
    const key = await readKey(folder);
    const path = join(folder, 'cloud.db');
    // If a port is stored, the service has run before, so an empty database means lost data. If no port is stored, the
    // empty file may come from an interrupted first start.
    if ((await readStoredPort(folder)) !== null) assertDatabaseNotEmpty(path);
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
