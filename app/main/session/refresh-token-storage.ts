import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../base/common/message-of';
import {
  BACKUP_SUFFIX,
  discardUnfinishedWrites,
  writeGuardedFile,
} from '../../../base/node/guarded-file';
import { readFileIfPresent } from '../../../base/node/private-file';
import type { KeyStoreAway, ShellSecrets } from '../../shell';

export interface RefreshTokenStorage {
  readStoredRefreshToken(): Promise<string | null>;
  /** Null clears the stored token. */
  writeStoredRefreshToken(token: string | null): Promise<void>;
}

const TOKEN_FILE = 'auth-refresh.txt';
/** Files of earlier versions, in the user-data folder itself. */
const EARLIER_PLAIN_FILE = 'auth-refresh-plain.txt';
const EARLIER_FILES = [EARLIER_PLAIN_FILE, 'auth-refresh.bin'];

/** No token that was written in plain form ever began so. */
const SEALED_MARK = 'sealed:';

const discard = (path: string) => rm(path, { force: true }).catch(() => {});

/** Keeps the one long-lived secret of the sign-in, sealed with the system's key. */
export function createRefreshTokenStorage(
  userDataPath: string,
  secrets: Pick<ShellSecrets, 'whenReady' | 'seal' | 'unseal'>,
): RefreshTokenStorage {
  const folder = join(userDataPath, 'secrets');
  const finalPath = join(folder, TOKEN_FILE);

  const encode = (token: string) =>
    token && SEALED_MARK + Buffer.from(secrets.seal(token)).toString('base64');
  const decode = (content: string) =>
    content.startsWith(SEALED_MARK)
      ? secrets.unseal(Buffer.from(content.slice(SEALED_MARK.length), 'base64'))
      : content || null;

  const discardEarlierFiles = async () => {
    for (const name of EARLIER_FILES) {
      await discard(join(userDataPath, name));
      await discard(join(userDataPath, name + BACKUP_SUFFIX));
    }
  };

  const persist = async (token: string) => {
    try {
      // Sealed first: without a key nothing on the disk is touched.
      await writeGuardedFile(finalPath, encode(token), {
        isGood: (content) => decode(content) === token,
        onRestoreFailure: (error) =>
          console.error(
            '[auth] failed to roll back desktop refresh token after persistence error',
            {
              storage: 'sealed',
              error: messageOf(error),
            },
          ),
      });
    } catch (error) {
      console.error('[auth] failed to persist desktop refresh token', {
        storage: 'sealed',
        verified: false,
        error: messageOf(error),
      });
      throw error;
    }
    await discardEarlierFiles();
    console.info('[auth] persisted desktop refresh token', { storage: 'sealed', verified: true });
  };

  /** A token of an earlier version moves into the sealed file when it is first read. */
  const migrate = async () => {
    const earlier = await readFile(join(userDataPath, EARLIER_PLAIN_FILE), 'utf8').catch(() => '');
    // A failure is logged; the earlier file stays and is tried again at the next read.
    if (earlier) await persist(earlier).catch(() => {});
    return earlier || null;
  };

  return {
    async readStoredRefreshToken() {
      await secrets.whenReady();
      const content = await readFileIfPresent(finalPath);
      if (content === null) return migrate();
      try {
        return decode(content);
      } catch (error) {
        if ((error as Partial<KeyStoreAway>).code === 'key_store_away') throw error;
        // Waiting for a key that is gone for good would keep the user from signing in anew.
        console.warn('[auth] nothing opens the stored desktop refresh token any more');
        return null;
      }
    },
    async writeStoredRefreshToken(token) {
      await secrets.whenReady();
      if (token !== null) return persist(token);
      await discard(finalPath + BACKUP_SUFFIX);
      await discardEarlierFiles();
      await discardUnfinishedWrites(finalPath);
      // A token that stays on the disk is not cleared, whatever the log would say.
      await rm(finalPath, { force: true });
      console.info('[auth] cleared stored desktop refresh token');
    },
  };
}
