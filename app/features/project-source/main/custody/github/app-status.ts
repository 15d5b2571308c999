import { createFence } from '../../../../../../base/common/fence';
import { SharedFlights } from '../../../../../../base/common/single-flight';
import { succeeds } from '../../../../../../base/common/succeeds';
import { profile } from './account-checks';
import type { AppConnectionClient, AppConnectionStatus } from './app-connection';
import type { GitHubConnectionRecord, LegacyCredential } from './connection-store';
import type { GitHubAccount } from './github-integration';
import { type CurrentAccount, type SavedConnection, usesGitHubApp } from './saved-connection';

interface Snapshot {
  key: string;
  generation: number;
  status: AppConnectionStatus;
  validUntil: number;
}

export interface AppStatusOptions {
  saved: SavedConnection;
  connection: Pick<AppConnectionClient, 'status'>;
  /** Sends the cloud service a credential that an earlier version of Vostrel saved on this computer. */
  migrate: (credential: LegacyCredential, revision: unknown) => Promise<AppConnectionStatus>;
  /** Returns whether the user is connecting or disconnecting the GitHub App at the moment. */
  isChanging: () => boolean;
}

/** How long a status is reused, so that not every command sends a request to the cloud service. */
const VALID_MS = 300_000;

export const getGitHubAccount = ({
  github_login,
  github_user_id,
}: AppConnectionStatus): GitHubAccount => {
  const { login, accountId } = profile({ login: github_login, id: github_user_id });
  return { login, accountId };
};

/** Reads and caches the state of the GitHub App connection, which can also be changed on another computer. */
export class AppStatus {
  private last: Snapshot | null = null;
  private readonly reads = new SharedFlights<AppConnectionStatus>();

  constructor(private readonly options: AppStatusOptions) {}

  /** Returns the last known status of this account, even if it is outdated. */
  lastOf = (key: string): AppConnectionStatus | null =>
    this.last?.key === key ? this.last.status : null;

  /** Marks the status as outdated, so that the next command asks the cloud service again. */
  markOutdated(): void {
    if (this.last) this.last.validUntil = 0;
  }

  /**
   * Returns the connection that is saved in a file on this computer. If the file is damaged, first reads the GitHub
   * App's status from the cloud service, because doing so can repair the file.
   */
  async record(account: CurrentAccount): Promise<GitHubConnectionRecord> {
    const { saved } = this.options;
    try {
      return await saved.read(account);
    } catch (error) {
      const isStatusKnown = await succeeds(this.read());
      if (!isStatusKnown) throw error;
      return saved.read(account);
    }
  }

  async read({ forCommand = false } = {}): Promise<AppConnectionStatus> {
    const { saved } = this.options;
    const account = saved.begin();
    const last = this.last?.key === account.key ? this.last : null;
    const isFresh =
      last !== null &&
      last.generation === saved.generation() &&
      performance.now() < last.validUntil;
    if (forCommand && isFresh) return last.status;
    const key = JSON.stringify([account.key, saved.generation()]);
    return this.reads.run(key, () => this.fetchStatus(account, last));
  }

  /** Reads the status from the cloud service, and updates the connection that is saved on this computer. */
  private async fetchStatus(
    account: CurrentAccount,
    last: Snapshot | null,
  ): Promise<AppConnectionStatus> {
    const { saved, connection } = this.options;
    this.markOutdated();
    const isUnchanged = createFence(saved.generation);
    const received = await connection.status();
    account.check();
    if (!isUnchanged()) throw new Error('GitHub connection changed. Refresh Code Backup.');
    this.note(account, received, 0);
    if (received.state !== 'reconnect_required') await saved.replaceDamagedFile(account);

    const status = await this.resolve(account, received);
    account.check();
    if (last) {
      const isSameConnection =
        last.status.github_user_id === status.github_user_id &&
        last.status.connected === status.connected;
      if (!isSameConnection) saved.recordAccountChange();
    }
    if (status.state === 'disconnected') {
      const record = await saved.read(account);
      // Keep a credential saved by an earlier version until it has been moved to the cloud service.
      if (record.managedConnection && !record.credential) await saved.clearApp(account);
    }
    const validUntil = status.connected ? performance.now() + VALID_MS : 0;
    this.note(account, status, validUntil);
    return status;
  }

  /** Returns the GitHub account that is connected through the GitHub App, or null. */
  async identity(): Promise<GitHubAccount | null> {
    const { saved } = this.options;
    const account = saved.begin();
    const isApps = usesGitHubApp(await this.record(account));
    try {
      const status = await this.read();
      if (status.connected) return getGitHubAccount(status);
      if (isApps && status.state !== 'disconnected') {
        throw new Error('Reconnect the Vostrel GitHub App in Settings > Code Backup, then retry.');
      }
      return null;
    } catch (error) {
      account.check();
      if (isApps) throw error;
      return null;
    }
  }

  private note({ key }: CurrentAccount, status: AppConnectionStatus, validUntil: number): void {
    this.last = { key, generation: this.options.saved.generation(), status, validUntil };
  }

  /**
   * If the GitHub App isn't connected, tries to connect it with a credential that an earlier version of Vostrel saved.
   * If the App is connected afterwards, records this on this computer. Returns the App's new status.
   */
  private async resolve(
    account: CurrentAccount,
    status: AppConnectionStatus,
  ): Promise<AppConnectionStatus> {
    const { saved, migrate, isChanging } = this.options;
    const { credential, managedConnection } = await saved.read(account);
    const isUnchanged = createFence(saved.generation);
    let result = status;
    if (!status.connected) {
      const canMigrate = credential && status.configured && !isChanging();
      if (!canMigrate) return status;
      result = await migrate(credential, status.revision);
    }
    account.check();
    if (!isUnchanged()) throw new Error('Your GitHub connection changed. Refresh Code Backup.');

    const isRecorded = managedConnection && !credential;
    if (result.connected && !isRecorded) {
      await saved.change(account, ({ credential: currentCredential, ...record }) => {
        if (JSON.stringify(currentCredential) !== JSON.stringify(credential)) {
          throw new Error('Your saved GitHub connection changed. Refresh Code Backup.');
        }
        return { ...record, managedConnection: true };
      });
    }
    return result;
  }
}
