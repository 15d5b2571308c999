import { createHash } from 'node:crypto';
import { rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isRecord } from '../../../../../../base/common/is-record';
import { KeyedQueue } from '../../../../../../base/common/keyed-queue';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../../../base/node/private-file';
import type { SourceStorageProvider } from '../../../contract/custody';
import type { GitHubMethod } from '../../../contract/github';
import { GitHubConnectionError } from '../github-backend-request';

/**
 * A token as it is stored in the file: encrypted, or in plain text by earlier versions. `GitHubConnectionStore.open`
 * decrypts it.
 */
export type StoredToken = string;

/** A GitHub App connection that an earlier version has stored here. It waits to be moved to the cloud service. */
export interface LegacyCredential {
  accessToken: StoredToken;
  refreshToken?: StoredToken;
  expiresAt?: number;
}

/** The data that this computer has stored about an account's connections to GitHub. */
export interface GitHubConnectionRecord {
  /** The connection that the user has chosen most recently. */
  selected: GitHubMethod;
  /** Whether the cloud service has a connection through the GitHub App. */
  managedConnection?: true;
  sourceProvider?: SourceStorageProvider;
  credential?: LegacyCredential;
  personalAccessToken?: StoredToken;
}

/**
 * Encrypts secrets so that only this user can decrypt them on this computer. Both methods throw while the key store is
 * locked.
 */
export interface Seal {
  seal(secret: string): Promise<string>;
  /** Decrypts a secret, or returns null if it can never be decrypted again. */
  open(sealed: string): Promise<string | null>;
}

const VERSION = 2;
const SEALED = 'sealed:';

class DamagedConnection extends GitHubConnectionError {
  constructor() {
    super(
      'GITHUB_CONNECTION_REQUIRED',
      'Could not read the saved GitHub connection. Reconnect GitHub in Settings > Code Backup.',
    );
  }
}

const isTextOrNothing = (value: unknown) => value === undefined || typeof value === 'string';

function isCredential(value: unknown): value is LegacyCredential {
  if (!isRecord(value)) return false;
  const { accessToken, refreshToken, expiresAt } = value;
  const hasEnd = expiresAt === undefined || Number.isFinite(expiresAt);
  return typeof accessToken === 'string' && isTextOrNothing(refreshToken) && hasEnd;
}

/**
 * Parses the file with an account's GitHub connections. Throws `DamagedConnection` if it is invalid. If the file has no
 * version number, only reads the selected connection.
 */
function parseRecord(text: string): GitHubConnectionRecord {
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    throw new DamagedConnection();
  }
  if (!isRecord(stored)) throw new DamagedConnection();
  const { version, managedConnection, sourceProvider, credential, personalAccessToken } = stored;
  const selected = stored.selected === 'app' || stored.selected === 'pat' ? stored.selected : 'cli';
  const record: GitHubConnectionRecord = { selected };
  if (version === undefined) return record;
  if (version !== VERSION) throw new DamagedConnection();

  if (managedConnection === true) record.managedConnection = true;
  if (sourceProvider === 'vostrel' || sourceProvider === 'github') {
    record.sourceProvider = sourceProvider;
  }
  if (credential !== undefined) {
    if (!isCredential(credential)) throw new DamagedConnection();
    record.credential = credential;
  }
  if (personalAccessToken !== undefined) {
    if (typeof personalAccessToken !== 'string') throw new DamagedConnection();
    record.personalAccessToken = personalAccessToken;
  }
  return record;
}

/** Stores the GitHub connections of each account in a private file, whose name is a hash of the account. */
export class GitHubConnectionStore {
  private readonly turns = new KeyedQueue();

  constructor(
    private readonly userDataPath: string,
    private readonly secrets: Seal,
  ) {}

  private static nameOf = (account: string) => createHash('sha256').update(account).digest('hex');

  filename = (account: string) =>
    join(this.userDataPath, 'secrets', `github-${GitHubConnectionStore.nameOf(account)}.json`);

  /** The path of the file that earlier versions used. */
  legacyFilename = (account: string) =>
    join(this.userDataPath, 'github-integration', `${GitHubConnectionStore.nameOf(account)}.json`);

  read = (account: string): Promise<GitHubConnectionRecord> =>
    this.turns.run(account, () => this.readNow(account));

  /**
   * Changes an account's record. With `beginsAnew`, a damaged file is renamed and replaced, so that the user can
   * connect again.
   */
  update(
    account: string,
    change: (record: GitHubConnectionRecord) => GitHubConnectionRecord,
    { beginsAnew = false } = {},
  ): Promise<GitHubConnectionRecord> {
    return this.turns.run(account, async () => {
      const record = await this.readNow(account).catch(async (error) => {
        if (!beginsAnew || !(error instanceof DamagedConnection)) throw error;
        const file = this.filename(account);
        await rename(file, `${file}.damaged`).catch(() => {});
        return { selected: 'cli' as const };
      });
      const next = change(record);
      await this.write(account, next);
      return next;
    });
  }

  /** Returns the decrypted token. */
  async open(token: StoredToken): Promise<string> {
    if (!token.startsWith(SEALED)) return token;
    const opened = await this.secrets.open(token.slice(SEALED.length));
    if (opened === null) throw new DamagedConnection();
    return opened;
  }

  private async readNow(account: string): Promise<GitHubConnectionRecord> {
    const text = await readFileIfPresent(this.filename(account));
    if (text !== null) return parseRecord(text);
    const legacyText = await readFileIfPresent(this.legacyFilename(account));
    if (legacyText === null) return { selected: 'cli' };
    const record = parseRecord(legacyText);
    // Moves the record to the file that this version uses. If this fails, the next call reads the old file again.
    await this.write(account, record).catch(() => {});
    return record;
  }

  private async seal(token: StoredToken): Promise<StoredToken> {
    return token.startsWith(SEALED) ? token : SEALED + (await this.secrets.seal(token));
  }

  private async write(account: string, record: GitHubConnectionRecord): Promise<void> {
    const { selected, managedConnection, sourceProvider, credential, personalAccessToken } = record;
    const sealed: GitHubConnectionRecord & { version: number } = {
      version: VERSION,
      selected,
      managedConnection,
      sourceProvider,
      credential: credential && {
        accessToken: await this.seal(credential.accessToken),
        refreshToken: credential.refreshToken && (await this.seal(credential.refreshToken)),
        expiresAt: credential.expiresAt,
      },
      personalAccessToken: personalAccessToken && (await this.seal(personalAccessToken)),
    };
    const file = this.filename(account);
    await ensurePrivateDirectory(dirname(file));
    await writePrivateFileAtomically(file, JSON.stringify(sealed));
    await removeFileIfPresent(this.legacyFilename(account)).catch(() => {});
  }
}
