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
import type { KeyStoreUnavailableError, ShellSecrets } from '../system';
import { getKeyFromKeyring } from './keyring';
import { getLockNameForPath, runWithInterProcessLock } from './socket-lock';

export interface SystemSecrets extends ShellSecrets {
  /**
   * Loads the encryption key, but waits at most three seconds, because the user may have to unlock the key store. Must
   * be called only after this process has locked the user data folder.
   */
  open(userDataFolder: string, begin?: Promise<void>): Promise<void>;
}

/** The places where keys are stored. The first byte of each encrypted text says which of these places has its key. */
const STORE = { keyring: 1, folderFile: 2, userFile: 3 } as const;
type Store = (typeof STORE)[keyof typeof STORE];

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const LONGEST_WAIT_MS = 3000;
/** The shortest time between two attempts to read the key store. */
const RETRY_AFTER_MS = 10_000;

/** Returns the path of the key file that all applications of this user share. */
const userKeyFile = () => join(homedir(), '.vostrel', 'secret-key');
/** Returns the path of the key file that earlier versions created in each user-data folder. */
const folderKeyFile = (userDataFolder: string) => join(userDataFolder, 'secret-key');

async function readKeyFile(path: string): Promise<Buffer | null> {
  const text = await readFileIfPresent(path);
  if (text === null) return null;
  const key = Buffer.from(text, 'base64');
  if (key.length === KEY_BYTES) return key;
  console.warn(
    `[shell] ${path} contains no valid key. Secrets that were encrypted with it are lost.`,
  );
  return null;
}

/**
 * Creates the key file, unless another process has just done so. The lock ensures that two applications that start at
 * the same time use the same key.
 */
const createKeyFile = (path: string): Promise<Buffer> =>
  runWithInterProcessLock(getLockNameForPath(path), async () => {
    const existing = await readKeyFile(path);
    if (existing) return existing;
    const key = randomBytes(KEY_BYTES);
    await ensurePrivateDirectory(dirname(path));
    await rename(path, `${path}.damaged-${Date.now()}`).catch(() => {});
    await writePrivateFileAtomically(path, key.toString('base64'));
    return key;
  });

export function createSecretEncryption(): SystemSecrets {
  const keys = new Map<Store, Buffer>();
  /** Where the key for encrypting new texts is stored. Null until the system's key store has responded. */
  let store: Store | null = null;
  let folder: string | null = null;
  let reading: Promise<void> | null = null;
  let isCreatingKeyFile = false;
  let lastRead = 0;
  let opened: Promise<void> = Promise.resolve();

  async function findKeys(userDataFolder: string, mayAskUser: boolean): Promise<void> {
    const fromFolder = await readKeyFile(folderKeyFile(userDataFolder));
    if (fromFolder) keys.set(STORE.folderFile, fromFolder);
    const fromUser = await readKeyFile(userKeyFile());
    if (fromUser) keys.set(STORE.userFile, fromUser);
    const fromKeyring = await getKeyFromKeyring({
      mayAskUser,
      createKey: () => randomBytes(KEY_BYTES),
    });
    if (fromKeyring) {
      keys.set(STORE.keyring, fromKeyring);
      store = STORE.keyring;
      return;
    }
    if (!fromUser) {
      console.warn(
        '[shell] No keychain was found. The key for secrets is stored in a private file instead.',
      );
      isCreatingKeyFile = true;
      keys.set(STORE.userFile, await createKeyFile(userKeyFile()));
    }
    store = STORE.userFile;
  }

  function read(mayAskUser: boolean): Promise<void> {
    if (reading || folder === null) return reading ?? Promise.resolve();
    reading = findKeys(folder, mayAskUser)
      .catch((error: Error) => {
        console.warn('[shell] The key for secrets is not available at the moment:', error.message);
      })
      .finally(() => {
        reading = null;
        isCreatingKeyFile = false;
        lastRead = Date.now();
      });
    return reading;
  }

  function getKey(requestedStore: Store | null): { store: Store; key: Buffer } {
    const key = requestedStore && keys.get(requestedStore);
    if (requestedStore && key) return { store: requestedStore, key };
    if (store !== null && requestedStore !== STORE.keyring)
      throw new Error('The key that encrypted this text is missing.');
    // Reads the keychain again in the background, so that the next call succeeds if the user has unlocked it.
    if (Date.now() - lastRead > RETRY_AFTER_MS) void read(false);
    const unavailableError: KeyStoreUnavailableError = Object.assign(
      new Error('This computer’s keychain is locked or does not respond. Try again later.'),
      { code: 'key_store_away' as const },
    );
    throw unavailableError;
  }

  return {
    open(userDataFolder, begin = Promise.resolve()) {
      folder = userDataFolder;
      opened = Promise.race([
        begin.then(() => read(true)),
        delay(LONGEST_WAIT_MS, undefined, { ref: false }).then(async () => {
          if (isCreatingKeyFile) await reading;
        }),
      ]);
      return opened;
    },
    whenReady: () => opened,

    isAvailable() {
      try {
        return getKey(store) !== null;
      } catch {
        return false;
      }
    },

    seal(text) {
      const { store: sealedBy, key } = getKey(store);
      const header = Buffer.from([sealedBy]);
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, key, nonce).setAAD(header);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([header, nonce, cipher.getAuthTag(), sealed]);
    },

    unseal(sealed) {
      const bytes = Buffer.from(sealed);
      const sealedBy = Object.values(STORE).find((candidate) => candidate === bytes[0]);
      if (!sealedBy || bytes.length < 1 + NONCE_BYTES + TAG_BYTES) {
        throw new Error('This text was not encrypted by Vostrel.');
      }
      const nonce = bytes.subarray(1, 1 + NONCE_BYTES);
      const tag = bytes.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES);
      const decipher = createDecipheriv(CIPHER, getKey(sealedBy).key, nonce)
        .setAAD(bytes.subarray(0, 1))
        .setAuthTag(tag);
      const text = decipher.update(bytes.subarray(1 + NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([text, decipher.final()]).toString('utf8');
    },
  };
}
