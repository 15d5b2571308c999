import { APPLICATION_ID } from '../../../base/common/setting-names';
import { aloneOn } from './claimed-socket';

const SERVICE = `${APPLICATION_ID}.secrets`;
const ACCOUNT = 'key';
const isLinux = process.platform === 'linux';
/** Without this, a missing service would be replaced by one that forgets at the next restart. */
const OPTIONS = isLinux ? ({ linux: { store: 'secret-service' } } as const) : undefined;

export interface KeyringRequest {
  /** A locked store may show its password prompt. */
  mayAskUser: boolean;
  newKey: () => Buffer;
}

/**
 * The one key of this user in the system's key store, made at the first use. Null where the system
 * has no such store; a store that is locked or fails is an error, since its key may well be there.
 */
export async function readKeyring({ mayAskUser, newKey }: KeyringRequest): Promise<Buffer | null> {
  const keyring = await import('@napi-rs/keyring');
  const open = () => {
    try {
      return new keyring.AsyncEntry(SERVICE, ACCOUNT, OPTIONS);
    } catch {
      return null;
    }
  };

  // Opening an entry blocks until the service is up; this wakes it off the main thread, and never
  // shows a prompt.
  const found = await keyring.findCredentialsAsync(SERVICE).catch((error: Error) => error);
  if (Array.isArray(found)) {
    const own = found.find(({ account }) => account === ACCOUNT);
    if (own) return Buffer.from(own.password, 'base64');
  }
  const entry = open();
  if (!entry) return null;
  if (!Array.isArray(found) && !mayAskUser) throw found;
  const password = (await entry.getPassword()) ?? (await create(entry, newKey));
  return Buffer.from(password, 'base64');
}

interface Entry {
  getPassword(): Promise<string | null>;
  setPassword(password: string): Promise<void>;
}

/** Two applications may start for the first time together; the later key would replace the first. */
const create = (entry: Entry, newKey: () => Buffer): Promise<string> =>
  aloneOn('keyring', async () => {
    const made = await entry.getPassword();
    if (made !== null) return made;
    const password = newKey().toString('base64');
    await entry.setPassword(password);
    return password;
  });
