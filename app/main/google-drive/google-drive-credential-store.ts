/*
 * Keeps the connected Google accounts in one JSON file for each Vostrel account. The public
 * methods go through `inTurn`, which derives the file's path and queues the work under that path.
 * Inside a turn, `readStore` decrypts the whole list and `writeStore` encrypts and replaces it.
 * Callers get metadata without tokens, except from `getCredential`.
 */
import { createHash } from 'node:crypto';
import { dirname, join } from 'node:path';
import { isRecord } from '../../../base/common/is-record';
import { KeyedQueue } from '../../../base/common/keyed-queue';
import { getTextOrNull, hasText } from '../../../base/common/non-empty-text';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { removeLeftoverTemporaryFiles } from '../../../base/node/verified-file';
import type { GoogleDriveConnectionMetadata } from '../../shared/channels/google-drive';
import type { SealedSecrets } from '../credentials/sealed-secrets';

/** A Google account that is connected to a Vostrel account, with its refresh token. */
export interface GoogleDriveCredential extends GoogleDriveConnectionMetadata {
  refreshToken: string;
}

const STORE_VERSION = 1;

/**
 * Used for results and also before writing, so that the plain refresh token isn't part of the
 * stored record.
 */
const withoutToken = ({
  refreshToken: _,
  ...metadata
}: GoogleDriveCredential): GoogleDriveConnectionMetadata => metadata;

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * Stores the Google accounts that are connected to each Vostrel account, with encrypted refresh tokens. All methods
 * fail while the system's key store is locked, so that a connection doesn't seem to be missing.
 */
export class GoogleDriveCredentialStore {
  /**
   * The keys are file paths, so that changes to the same file don't interleave.
   */
  private readonly accounts = new KeyedQueue();

  constructor(
    private readonly userDataPath: string,
    private readonly secrets: SealedSecrets,
  ) {}

  async listMetadata(accountId: string): Promise<GoogleDriveConnectionMetadata[]> {
    return (await this.inTurn(accountId, this.readStore)).map(withoutToken);
  }

  /** Returns the connection to the given Google account, or the only connection if no ID is given. */
  async getCredential(
    accountId: string,
    googleAccountId = '',
  ): Promise<GoogleDriveCredential | null> {
    const connections = await this.inTurn(accountId, this.readStore);
    // An ID of spaces counts as no ID. Without an ID, no connections give null, one is returned,
    // and two or more cause an error, because picking one could act on the wrong account.
    const wantedId = googleAccountId.trim();
    if (wantedId)
      return connections.find((connection) => connection.googleAccountId === wantedId) ?? null;
    if (connections.length > 1) {
      throw new Error('Multiple Google Drive accounts are connected. Specify google_account_id.');
    }
    return connections[0] ?? null;
  }

  /**
   * Adds a connection, or replaces the one with the same Google account ID.
   */
  async saveCredential(
    accountId: string,
    credential: GoogleDriveCredential,
  ): Promise<GoogleDriveConnectionMetadata> {
    const now = new Date().toISOString();
    // Builds a cleaned copy, so the caller's object isn't changed. The scopes 'a', '' and 'a' are
    // stored as just 'a'.
    const saved: GoogleDriveCredential = {
      googleAccountId: credential.googleAccountId.trim(),
      googleAccountEmail: credential.googleAccountEmail.trim(),
      displayName: credential.displayName,
      avatarUrl: credential.avatarUrl,
      grantedScopes: [...new Set(credential.grantedScopes.filter(Boolean))],
      connectedAt: credential.connectedAt || now,
      updatedAt: now,
      refreshToken: credential.refreshToken,
    };
    // Checked after trimming, so an ID of spaces is refused too, and before the queue, so invalid
    // input doesn't reach the file.
    if (!saved.googleAccountId) throw new Error('Google account id is required');
    if (!saved.refreshToken) throw new Error('Google Drive refresh token is required');
    // Reading and writing share one turn. In separate turns, another save could come between them
    // and its connection would be lost.
    return this.inTurn(accountId, async (path) => {
      const connections = await this.readStore(path);
      const existingIndex = connections.findIndex(
        (connection) => connection.googleAccountId === saved.googleAccountId,
      );
      // Keeps the time of the first connection when an account reconnects. For a new account the
      // index is -1, which finds nothing, so the given time stays.
      saved.connectedAt = connections[existingIndex]?.connectedAt || saved.connectedAt;
      if (existingIndex < 0) connections.push(saved);
      else connections[existingIndex] = saved;
      await this.writeStore(path, connections);
      return withoutToken(saved);
    });
  }

  /** Deletes the stored credentials of a connected Google account. Returns false if the account wasn't connected. */
  deleteCredential(accountId: string, googleAccountId: string): Promise<boolean> {
    return this.inTurn(accountId, async (path) => {
      const connections = await this.readStore(path);
      const remainingConnections = connections.filter(
        (connection) => connection.googleAccountId !== googleAccountId,
      );
      if (remainingConnections.length === connections.length) return false;
      // Removing the last connection deletes the file, which `readStore` later treats as an empty
      // list.
      if (remainingConnections.length > 0) await this.writeStore(path, remainingConnections);
      else await removeFileIfPresent(path);
      // An interrupted write can leave a temporary file that still contains the deleted
      // connection.
      await removeLeftoverTemporaryFiles(path);
      return true;
    });
  }

  private async inTurn<Result>(
    accountId: string,
    operation: (path: string) => Promise<Result>,
  ): Promise<Result> {
    // Trimmed before hashing, so that ' a ' and 'a' lead to the same file.
    const id = accountId.trim();
    if (!id) throw new Error('Vostrel account id is required');
    // The hash gives a folder name of 64 hexadecimal digits, whatever characters the account ID
    // contains.
    const folder = createHash('sha256').update(id).digest('hex');
    const path = join(this.userDataPath, 'google-drive', 'accounts', folder, 'connections.json');
    return this.accounts.run(path, () => operation(path));
  }

  /**
   * An arrow function, because it is passed to `inTurn` without its object and still needs `this`.
   */
  private readStore = async (path: string): Promise<GoogleDriveCredential[]> => {
    // A missing file reads as an empty store. Invalid JSON throws instead, which stops a save
    // before it could replace the file.
    const stored: unknown = JSON.parse((await readFileIfPresent(path)) ?? '{}');
    const records: unknown[] =
      isRecord(stored) && Array.isArray(stored.connections) ? stored.connections : [];
    // If a token can't be opened and `open` rejects, the whole read fails rather than leaving out
    // that connection.
    const connections = await Promise.all(records.map((record) => this.readRecord(record)));
    return connections.filter((connection) => connection !== null);
  };

  /** Reads a stored connection. Returns null if its account ID or token is missing. */
  private async readRecord(record: unknown): Promise<GoogleDriveCredential | null> {
    if (!isRecord(record) || !hasText(record.googleAccountId)) return null;
    const { sealedRefreshToken: sealed, grantedScopes } = record;
    // Also reads tokens that earlier versions stored without encryption. The next write encrypts them.
    const refreshToken =
      getTextOrNull(record.refreshToken) ?? (hasText(sealed) && (await this.secrets.open(sealed)));
    if (!refreshToken) return null;
    return {
      googleAccountId: record.googleAccountId.trim(),
      googleAccountEmail: textOf(record.googleAccountEmail),
      displayName: textOf(record.displayName),
      avatarUrl: textOf(record.avatarUrl),
      grantedScopes: Array.isArray(grantedScopes) ? grantedScopes.filter(getTextOrNull) : [],
      connectedAt: textOf(record.connectedAt),
      updatedAt: textOf(record.updatedAt),
      refreshToken,
    };
  }

  /**
   * Replaces the whole file, so `connections` must be the complete list.
   */
  private async writeStore(path: string, connections: GoogleDriveCredential[]): Promise<void> {
    // Tokens are sealed before the disk is touched, so a failure here leaves the existing file
    // unchanged.
    const records = await Promise.all(
      connections.map(async (connection) => ({
        ...withoutToken(connection),
        sealedRefreshToken: await this.secrets.seal(connection.refreshToken),
      })),
    );
    // The folder has to exist before the file can be written, which isn't the case on an account's
    // first save.
    await ensurePrivateDirectory(dirname(path));
    const content = JSON.stringify({ version: STORE_VERSION, connections: records }, null, 2);
    await writePrivateFileAtomically(path, `${content}\n`);
  }
}
