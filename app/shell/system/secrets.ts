import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import type { ShellSecrets } from '../system';
import { readKeyring } from './keyring';

export interface SystemSecrets extends ShellSecrets {
  /**
   * Looks for the key, once the user-data folder is this process's alone. It settles with the key
   * or after a short while: a key store that waits for its password must not hold up the start.
   */
  open(userDataFolder: string): Promise<void>;
}

/** Stands first in each sealed text, and says whose key opens it. */
const STORE = { keyring: 1, file: 2 } as const;
type Store = (typeof STORE)[keyof typeof STORE];

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const PATIENCE_MS = 3000;
/** A dismissed password prompt must not come back with every text. */
const RETRY_AFTER_MS = 10_000;

const keyFile = (userDataFolder: string) => join(userDataFolder, 'secret-key');

async function readKeyFile(userDataFolder: string): Promise<Buffer | null> {
  const text = await readFile(keyFile(userDataFolder), 'utf8').catch(
    (error: NodeJS.ErrnoException) => {
      if (error.code === 'ENOENT') return null;
      throw error;
    },
  );
  if (text === null) return null;
  const key = Buffer.from(text, 'base64');
  if (key.length !== KEY_BYTES) throw new Error('The key file is damaged.');
  return key;
}

async function createKeyFile(userDataFolder: string): Promise<Buffer> {
  const key = randomBytes(KEY_BYTES);
  await ensurePrivateDirectory(userDataFolder);
  await writePrivateFileAtomically(keyFile(userDataFolder), key.toString('base64'));
  return key;
}

export function createSecrets(): SystemSecrets {
  const keys = new Map<Store, Buffer>();
  /** Known once the key store has answered, or is known to be absent. */
  let store: Store | null = null;
  let folder: string | null = null;
  let reading: Promise<void> | null = null;
  let lastRead = 0;
  let opened: Promise<void> = Promise.resolve();

  async function findKeys(userDataFolder: string, mayAskUser: boolean): Promise<void> {
    const fromFile = await readKeyFile(userDataFolder);
    if (fromFile) keys.set(STORE.file, fromFile);
    const fromKeyring = await readKeyring({ mayAskUser, newKey: () => randomBytes(KEY_BYTES) });
    if (fromKeyring) {
      keys.set(STORE.keyring, fromKeyring);
      store = STORE.keyring;
      return;
    }
    if (!fromFile) {
      console.warn('[shell] The system keeps no secrets here; their key lies in a private file.');
      keys.set(STORE.file, await createKeyFile(userDataFolder));
    }
    store = STORE.file;
  }

  function read(mayAskUser: boolean): Promise<void> {
    if (reading || folder === null) return reading ?? Promise.resolve();
    reading = findKeys(folder, mayAskUser)
      .catch((error: Error) => {
        console.warn('[shell] The key for secrets is not to be had for now:', error.message);
      })
      .finally(() => {
        reading = null;
        lastRead = Date.now();
      });
    return reading;
  }

  function keyOf(wanted: Store | null): { store: Store; key: Buffer } {
    const key = wanted && keys.get(wanted);
    if (wanted && key) return { store: wanted, key };
    // The user may have unlocked the store meanwhile: the next call finds out.
    if (Date.now() - lastRead > RETRY_AFTER_MS) void read(false);
    throw new Error(
      'The key store of this computer is locked or does not answer. Try again later.',
    );
  }

  return {
    open(userDataFolder) {
      folder = userDataFolder;
      opened = Promise.race([read(true), delay(PATIENCE_MS, undefined, { ref: false })]);
      return opened;
    },
    whenReady: () => opened,

    isAvailable() {
      try {
        return keyOf(store) !== null;
      } catch {
        return false;
      }
    },

    seal(text) {
      const { store: sealedBy, key } = keyOf(store);
      const header = Buffer.from([sealedBy]);
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key, nonce).setAAD(header);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([header, nonce, cipher.getAuthTag(), sealed]);
    },

    unseal(sealed) {
      const bytes = Buffer.from(sealed);
      const sealedBy = Object.values(STORE).find((known) => known === bytes[0]);
      if (!sealedBy || bytes.length < 1 + NONCE_BYTES + TAG_BYTES) {
        throw new Error('This is no sealed text.');
      }
      const nonce = bytes.subarray(1, 1 + NONCE_BYTES);
      const tag = bytes.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES);
      const decipher = createDecipheriv(CIPHER, keyOf(sealedBy).key, nonce)
        .setAAD(bytes.subarray(0, 1))
        .setAuthTag(tag);
      const text = decipher.update(bytes.subarray(1 + NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([text, decipher.final()]).toString('utf8');
    },
  };
}
