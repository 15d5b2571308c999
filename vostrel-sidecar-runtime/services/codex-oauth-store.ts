import { createHash, randomUUID } from 'node:crypto';
import { chmod, lstat, readdir, readFile, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isRecord } from '../../base/common/is-record';
import { KeyedQueue } from '../../base/common/keyed-queue';
import { getErrorMessage } from '../../base/common/message-of';
import { ensurePrivateDirectory, writePrivateFileAtomically } from '../../base/node/private-file';

/** The tokens of a ChatGPT sign-in. */
export interface CodexOAuthCredential {
  type: 'oauth';
  access: string;
  refresh: string;
  /** When the access token expires, in milliseconds since the epoch. */
  expires: number;
  /** The ID of the ChatGPT account. */
  accountId: string;
}

/**
 * Identifies the only valid ChatGPT credentials of an account. All others that are stored must be ignored. If
 * `disconnected` is true, none are valid.
 */
export interface CodexOAuthFence {
  disconnected: boolean;
  generation: string | null;
}

/**
 * Saved ChatGPT credentials. They are valid only if their `generation` is the current one, which `CodexOAuthFence`
 * contains.
 */
export interface StoredCodexSignIn {
  credential: CodexOAuthCredential;
  generation: string;
}

const GENERATION = /^[A-Za-z0-9_-]+$/;
const FENCE_SUFFIX = '.disconnected';
const SYMLINK = 'must not be a symlink';

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

export function sanitizeCredential(value: unknown): CodexOAuthCredential | null {
  if (!isRecord(value) || value.type !== 'oauth') return null;
  const access = trimmed(value.access);
  const refresh = trimmed(value.refresh);
  const accountId = trimmed(value.accountId);
  const expires = trimmed(value.expires) ? Number(value.expires) : value.expires;
  if (!access || !refresh || !accountId) return null;
  if (typeof expires !== 'number' || !Number.isFinite(expires)) return null;
  return { type: 'oauth', access, refresh, expires, accountId };
}

/**
 * Parses the file that says which saved ChatGPT credentials of an account are valid. Returns null if the file is
 * damaged.
 */
export function parseFence(text: string): CodexOAuthFence | null {
  let fence: unknown;
  try {
    fence = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isRecord(fence) || typeof fence.disconnected !== 'boolean') return null;
  const { disconnected } = fence;
  const generation = trimmed(fence.generation);
  if (!generation) return disconnected ? { disconnected, generation: null } : null;
  return GENERATION.test(generation) ? { disconnected, generation } : null;
}

const statusOf = (path: string) =>
  lstat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });

/**
 * Stores this computer's ChatGPT credentials. A separate "fence" file says which stored credentials are valid. It is
 * updated only after new credentials have been written completely.
 */
export class CodexOAuthStore {
  private readonly folder: string;
  private readonly accounts = new KeyedQueue();

  constructor(folder: string) {
    this.folder = resolve(folder);
  }

  accountPath(accountId: string): string {
    const id = accountId.trim();
    if (!id) throw new Error('Vostrel account id is required');
    return join(this.folder, `${createHash('sha256').update(id).digest('hex')}.json`);
  }

  credentialPath(accountId: string, generation: string): string {
    if (!GENERATION.test(generation)) throw new Error('Invalid credential generation');
    return `${this.accountPath(accountId)}.${generation}`;
  }

  disconnectPath = (accountId: string): string => this.accountPath(accountId) + FENCE_SUFFIX;

  async readFence(accountId: string): Promise<CodexOAuthFence | null> {
    const path = this.disconnectPath(accountId);
    return (await this.isRegular(path)) ? parseFence(await readFile(path, 'utf8')) : null;
  }

  async read(accountId: string): Promise<CodexOAuthCredential | null> {
    return (await this.readSignIn(accountId))?.credential ?? null;
  }

  async readSignIn(accountId: string): Promise<StoredCodexSignIn | null> {
    await this.ensureStoreDirectory();
    try {
      const fence = await this.readFence(accountId);
      if (!fence?.generation || fence.disconnected) return null;
      const path = this.credentialPath(accountId, fence.generation);
      if (!(await this.isRegular(path))) return null;
      await chmod(path, 0o600);
      const record: unknown = JSON.parse(await readFile(path, 'utf8'));
      if (!isRecord(record) || record.generation !== fence.generation) return null;
      const credential = sanitizeCredential(record);
      return credential && { credential, generation: fence.generation };
    } catch (error) {
      if (getErrorMessage(error).includes(SYMLINK)) throw error;
      return null;
    }
  }

  replaceFromLogin(accountId: string, credential: CodexOAuthCredential): Promise<void> {
    const valid = sanitizeCredential(credential);
    if (!valid) return Promise.reject(new Error('Invalid Codex OAuth credential'));
    return this.accounts.run(this.accountPath(accountId), async () => {
      await this.ensureStoreDirectory();
      await this.isRegular(this.disconnectPath(accountId));
      const generation = randomUUID();
      await this.writeRecord(accountId, { credential: valid, generation });
      await this.writeFence(accountId, { disconnected: false, generation });
      await this.removeOtherRecords(accountId, generation);
    });
  }

  /**
   * Stores a sign-in with renewed tokens. Returns false if the account has signed out or signed in again in the
   * meantime.
   */
  async renew(accountId: string, signIn: StoredCodexSignIn): Promise<boolean> {
    const isCurrentSignIn = async () => {
      const fence = await this.readFence(accountId);
      return fence !== null && !fence.disconnected && fence.generation === signIn.generation;
    };
    if (!(await isCurrentSignIn())) return false;
    try {
      await this.writeRecord(accountId, signIn);
    } catch (error) {
      if (await isCurrentSignIn()) throw error;
    }
    if (await isCurrentSignIn()) return true;
    await rm(this.credentialPath(accountId, signIn.generation), { force: true });
    return false;
  }

  clear(accountId: string): Promise<void> {
    return this.accounts.run(this.accountPath(accountId), async () => {
      await this.ensureStoreDirectory();
      await this.isRegular(this.disconnectPath(accountId));
      const generation = randomUUID();
      await this.writeFence(accountId, { disconnected: true, generation });
      await this.removeOtherRecords(accountId, generation);
    });
  }

  private async ensureStoreDirectory(): Promise<void> {
    const status = await statusOf(this.folder);
    if (status?.isSymbolicLink()) throw new Error(`Codex OAuth store directory ${SYMLINK}`);
    if (status && !status.isDirectory()) {
      throw new Error('Codex OAuth store path is not a directory');
    }
    await ensurePrivateDirectory(this.folder);
  }

  /** Returns whether the file exists. Throws an error if it isn't a regular file. */
  private async isRegular(path: string): Promise<boolean> {
    const status = await statusOf(path);
    if (status?.isSymbolicLink()) throw new Error(`Codex OAuth credential record ${SYMLINK}`);
    if (status && !status.isFile()) {
      throw new Error('Codex OAuth credential record is not a regular file');
    }
    return status !== null;
  }

  private writeRecord(accountId: string, { credential, generation }: StoredCodexSignIn) {
    const record = JSON.stringify({ ...credential, generation }, null, 2);
    return writePrivateFileAtomically(this.credentialPath(accountId, generation), `${record}\n`);
  }

  private writeFence(accountId: string, fence: CodexOAuthFence): Promise<void> {
    return writePrivateFileAtomically(this.disconnectPath(accountId), `${JSON.stringify(fence)}\n`);
  }

  /** Deletes all files with earlier credentials of the account, including incomplete files from interrupted writes. */
  private async removeOtherRecords(accountId: string, generation: string): Promise<void> {
    const fence = this.disconnectPath(accountId);
    const keptFiles = [fence, this.credentialPath(accountId, generation)].map((path) =>
      basename(path),
    );
    const account = basename(this.accountPath(accountId));
    const files = await readdir(dirname(fence));
    const outdatedFiles = files.filter(
      (file) => file.startsWith(account) && !keptFiles.includes(file),
    );
    await Promise.all(outdatedFiles.map((file) => rm(join(this.folder, file), { force: true })));
  }
}
