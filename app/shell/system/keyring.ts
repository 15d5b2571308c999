import { APPLICATION_ID } from '../../../base/common/setting-names';
import { runWithInterProcessLock } from './socket-lock';

const SERVICE = `${APPLICATION_ID}.secrets`;
const ACCOUNT = 'key';
const isLinux = process.platform === 'linux';
/**
 * Allows only the permanent key store on Linux. Otherwise, the library might use one that is emptied at each restart.
 */
const OPTIONS = isLinux ? ({ linux: { store: 'secret-service' } } as const) : undefined;

export interface KeyringRequest {
  /** Whether a locked key store may ask the user for its password. */
  mayAskUser: boolean;
  createKey: () => Buffer;
}

/**
 * Returns this user's key from the system's key store, and creates it at the first use. Returns null if the system has
 * no key store. Rejects if the key store is locked or fails: it may already contain a key, which a new one must not
 * replace.
 */
export async function getKeyFromKeyring({
  mayAskUser,
  createKey,
}: KeyringRequest): Promise<Buffer | null> {
  const keyring = await import('@napi-rs/keyring');
  const openEntry = () => {
    try {
      // Create this entry only when needed: its constructor blocks the main thread while the system's key store starts.
      return new keyring.AsyncEntry(SERVICE, ACCOUNT, OPTIONS);
    } catch {
      return null;
    }
  };

  let searchError: unknown = null;
  try {
    const credentials = await keyring.findCredentialsAsync(SERVICE);
    const ownCredential = credentials.find(({ account }) => account === ACCOUNT);
    if (ownCredential) return Buffer.from(ownCredential.password, 'base64');
  } catch (error) {
    searchError = error;
  }
  const entry = openEntry();
  if (!entry) return null;
  // The search may have failed because the key store is locked. Only `getPassword` can ask the user to unlock it, so
  // rethrow the error if the user must not be asked.
  if (searchError !== null && !mayAskUser) throw searchError;
  const password = (await entry.getPassword()) ?? (await create(entry, createKey));
  return Buffer.from(password, 'base64');
}

interface Entry {
  getPassword(): Promise<string | null>;
  setPassword(password: string): Promise<void>;
}

/**
 * Creates the key, unless another process has just done so. The lock prevents two applications that start at the same
 * time from replacing each other's key.
 */
const create = (entry: Entry, createKey: () => Buffer): Promise<string> =>
  runWithInterProcessLock('keyring', async () => {
    const existing = await entry.getPassword();
    if (existing !== null) return existing;
    const password = createKey().toString('base64');
    await entry.setPassword(password);
    return password;
  });
