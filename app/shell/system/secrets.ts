import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { rename } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import type { KeyStoreAway, ShellSecrets } from '../system';
import { aloneOn, claimNameOf } from './claimed-socket';
import { readKeyring } from './keyring';

export interface SystemSecrets extends ShellSecrets {
  /**
   * Looks for the key, once the user-data folder is this process's alone. It settles with the key
   * or after a short while: a key store that waits for its password must not hold up the start.
   */
  open(userDataFolder: string, begin?: Promise<void>): Promise<void>;
}

/** Stands first in each sealed text, and says whose key opens it. */
const STORE = { keyring: 1, folderFile: 2, userFile: 3 } as const;
type Store = (typeof STORE)[keyof typeof STORE];

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const PATIENCE_MS = 3000;
/** A dismissed password prompt must not come back with every text. */
const RETRY_AFTER_MS = 10_000;

/** Shared by all applications of this user, as is what they seal with it. */
const userKeyFile = () => join(homedir(), '.vostrel', 'secret-key');
/** Of earlier versions: one for each user-data folder. */
const folderKeyFile = (userDataFolder: string) => join(userDataFolder, 'secret-key');

async function readKeyFile(path: string): Promise<Buffer | null> {
  const text = await readFileIfPresent(path);
  if (text === null) return null;
  const key = Buffer.from(text, 'base64');
  if (key.length === KEY_BYTES) return key;
  console.warn(`[shell] There is no key in ${path}; what it sealed is lost.`);
  return null;
}

/** Two applications may start for the first time together, and both need the same key. */
const createKeyFile = (path: string): Promise<Buffer> =>
  aloneOn(claimNameOf(path), async () => {
    const made = await readKeyFile(path);
    if (made) return made;
    const key = randomBytes(KEY_BYTES);
    await ensurePrivateDirectory(dirname(path));
    await rename(path, `${path}.damaged-${Date.now()}`).catch(() => {});
    await writePrivateFileAtomically(path, key.toString('base64'));
    return key;
  });

export function createSecrets(): SystemSecrets {
  const keys = new Map<Store, Buffer>();
  /** Known once the key store has answered, or is known to be absent. */
  let store: Store | null = null;
  let folder: string | null = null;
  let reading: Promise<void> | null = null;
  let isMakingFile = false;
  let lastRead = 0;
  let opened: Promise<void> = Promise.resolve();

  async function findKeys(userDataFolder: string, mayAskUser: boolean): Promise<void> {
    const fromFolder = await readKeyFile(folderKeyFile(userDataFolder));
    if (fromFolder) keys.set(STORE.folderFile, fromFolder);
    const fromUser = await readKeyFile(userKeyFile());
    if (fromUser) keys.set(STORE.userFile, fromUser);
    const fromKeyring = await readKeyring({ mayAskUser, newKey: () => randomBytes(KEY_BYTES) });
    if (fromKeyring) {
      keys.set(STORE.keyring, fromKeyring);
      store = STORE.keyring;
      return;
    }
    if (!fromUser) {
      console.warn('[shell] The system keeps no secrets here; their key lies in a private file.');
      isMakingFile = true;
      keys.set(STORE.userFile, await createKeyFile(userKeyFile()));
    }
    store = STORE.userFile;
  }

  function read(mayAskUser: boolean): Promise<void> {
    if (reading || folder === null) return reading ?? Promise.resolve();
    reading = findKeys(folder, mayAskUser)
      .catch((error: Error) => {
        console.warn('[shell] The key for secrets is not to be had for now:', error.message);
      })
      .finally(() => {
        reading = null;
        isMakingFile = false;
        lastRead = Date.now();
      });
    return reading;
  }

  function keyOf(wanted: Store | null): { store: Store; key: Buffer } {
    const key = wanted && keys.get(wanted);
    if (wanted && key) return { store: wanted, key };
    // Key files are read with the first look; one that was missing then will not come.
    if (store !== null && wanted !== STORE.keyring) throw new Error('The key for this is gone.');
    // The user may have unlocked the store meanwhile: the next call finds out.
    if (Date.now() - lastRead > RETRY_AFTER_MS) void read(false);
    const away: KeyStoreAway = Object.assign(
      new Error('The key store of this computer is locked or does not answer. Try again later.'),
      { code: 'key_store_away' as const },
    );
    throw away;
  }

  return {
    open(userDataFolder, begin = Promise.resolve()) {
      folder = userDataFolder;
      opened = Promise.race([
        begin.then(() => read(true)),
        // A file needs no password: it comes, however busy the computer is.
        delay(PATIENCE_MS, undefined, { ref: false }).then(async () => {
          if (isMakingFile) await reading;
        }),
      ]);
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
