import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getErrorMessage } from '../../../base/common/message-of';
import { readFileIfPresent } from '../../../base/node/private-file';
import {
  BACKUP_SUFFIX,
  removeLeftoverTemporaryFiles,
  writeAndVerifyFile,
} from '../../../base/node/verified-file';
import type { KeyStoreUnavailableError, ShellSecrets } from '../../shell';

export interface RefreshTokenStorage {
  readStoredRefreshToken(): Promise<string | null>;
  /** Stores the token, or deletes the stored one if it is null. */
  writeStoredRefreshToken(token: string | null): Promise<void>;
}

const TOKEN_FILE = 'auth-refresh.txt';
const EARLIER_PLAIN_FILE = 'auth-refresh-plain.txt';
const EARLIER_FILES = [EARLIER_PLAIN_FILE, 'auth-refresh.bin'];

/** Marks encrypted tokens. Tokens that earlier versions stored without encryption never begin like this. */
const SEALED_MARK = 'sealed:';

const discard = (path: string) => rm(path, { force: true }).catch(() => {});

/** Stores the session's refresh token, encrypted with the system's key. */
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
      // Encrypts the token before anything is written, so that the old file stays unchanged if there is no key.
      await writeAndVerifyFile(finalPath, encode(token), {
        isWrittenContentValid: (content) => decode(content) === token,
        onBackupRestoreFailure: (error) =>
          console.error(
            '[auth] failed to roll back desktop refresh token after persistence error',
            {
              storage: 'sealed',
              error: getErrorMessage(error),
            },
          ),
      });
    } catch (error) {
      console.error('[auth] failed to persist desktop refresh token', {
        storage: 'sealed',
        verified: false,
        error: getErrorMessage(error),
      });
      throw error;
    }
    await discardEarlierFiles();
    console.info('[auth] persisted desktop refresh token', { storage: 'sealed', verified: true });
  };

  const migrate = async () => {
    const earlier = await readFile(join(userDataPath, EARLIER_PLAIN_FILE), 'utf8').catch(() => '');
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
        if ((error as Partial<KeyStoreUnavailableError>).code === 'key_store_away') throw error;
        console.warn('[auth] the stored desktop refresh token can no longer be decrypted');
        return null;
      }
    },
    async writeStoredRefreshToken(token) {
      await secrets.whenReady();
      if (token !== null) return persist(token);
      await discard(finalPath + BACKUP_SUFFIX);
      await discardEarlierFiles();
      await removeLeftoverTemporaryFiles(finalPath);
      // The file contains the user's sign-in token, so a failure to delete it must not be ignored.
      await rm(finalPath, { force: true });
      console.info('[auth] cleared stored desktop refresh token');
    },
  };
}
