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

/** A token as it lies in the file; `open` gives it. Earlier versions kept it in its plain form. */
export type StoredToken = string;

/** What an earlier version kept of the App's connection. It waits to be moved to the cloud service. */
export interface LegacyCredential {
  accessToken: StoredToken;
  refreshToken?: StoredToken;
  expiresAt?: number;
}

/** What this computer knows of an account's ways to GitHub. */
export interface GitHubConnectionRecord {
  /** The user's last choice. */
  selected: GitHubMethod;
  /** The cloud service holds a connection by way of the App. */
  managedConnection?: true;
  sourceProvider?: SourceStorageProvider;
  credential?: LegacyCredential;
  personalAccessToken?: StoredToken;
}

/** Keeps secrets in a form that only this user's computer opens. Both fail while it is locked. */
export interface Seal {
  seal(secret: string): Promise<string>;
  /** Null when nothing will ever open it. */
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
  if (version === undefined) return { selected };
  const isSound =
    version === VERSION &&
    (credential === undefined || isCredential(credential)) &&
    isTextOrNothing(personalAccessToken);
  if (!isSound) throw new DamagedConnection();
  return {
    selected,
    ...(managedConnection === true && { managedConnection }),
    ...((sourceProvider === 'vostrel' || sourceProvider === 'github') && { sourceProvider }),
    ...(credential !== undefined && { credential: credential as LegacyCredential }),
    ...(personalAccessToken !== undefined && {
      personalAccessToken: personalAccessToken as StoredToken,
    }),
  };
}

/** One private file for each account, named by what is known of it. */
export class GitHubConnectionStore {
  private readonly turns = new KeyedQueue();

  constructor(
    private readonly userDataPath: string,
    private readonly secrets: Seal,
  ) {}

  private static nameOf = (account: string) => createHash('sha256').update(account).digest('hex');

  filename = (account: string) =>
    join(this.userDataPath, 'secrets', `github-${GitHubConnectionStore.nameOf(account)}.json`);

  /** Where earlier versions kept it. */
  legacyFilename = (account: string) =>
    join(this.userDataPath, 'github-integration', `${GitHubConnectionStore.nameOf(account)}.json`);

  read = (account: string): Promise<GitHubConnectionRecord> =>
    this.turns.run(account, () => this.readNow(account));

  /**
   * The next record follows from the present one. To begin anew puts a damaged file aside, where a
   * failure would keep the user from ever connecting again.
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

  /** The token itself. */
  async open(token: StoredToken): Promise<string> {
    if (!token.startsWith(SEALED)) return token;
    const opened = await this.secrets.open(token.slice(SEALED.length));
    if (opened === null) throw new DamagedConnection();
    return opened;
  }

  private async readNow(account: string): Promise<GitHubConnectionRecord> {
    const text = await readFileIfPresent(this.filename(account));
    if (text !== null) return parseRecord(text);
    const earlier = await readFileIfPresent(this.legacyFilename(account));
    if (earlier === null) return { selected: 'cli' };
    const record = parseRecord(earlier);
    // It is read again next time.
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
