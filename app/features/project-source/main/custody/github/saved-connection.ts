import { createFence } from '../../../../../../base/common/fence';
import { succeeds } from '../../../../../../base/common/succeeds';
import type { GitHubConnectionRecord, GitHubConnectionStore } from './connection-store';

/** The account for which an operation runs. `check` throws if another account has signed in since. */
export interface CurrentAccount {
  key: string;
  check(): void;
}

export const ACCOUNT_CHANGED = 'Your Vostrel account changed. Open GitHub settings again.';

/**
 * Checks whether the saved connection uses the GitHub App. If so, the App takes precedence over all other connections.
 */
export const usesGitHubApp = ({
  credential,
  managedConnection,
  selected,
}: GitHubConnectionRecord) =>
  credential !== undefined || managedConnection === true || selected === 'app';

export class SavedConnection {
  private changes = 0;

  constructor(
    private readonly store: GitHubConnectionStore,
    /** Returns null while nobody is signed in. */
    readonly accountKey: () => string | null,
  ) {}

  readonly generation = (): number => this.changes;

  /** Records that the GitHub account has changed or was disconnected. */
  recordAccountChange(): void {
    this.changes += 1;
  }

  begin(): CurrentAccount {
    const key = this.accountKey();
    if (!key) throw new Error('Sign in to Vostrel to manage GitHub.');
    const isSame = createFence(this.accountKey);
    return {
      key,
      check() {
        if (!isSame()) throw new Error(ACCOUNT_CHANGED);
      },
    };
  }

  async read(account: CurrentAccount): Promise<GitHubConnectionRecord> {
    const record = await this.store.read(account.key);
    account.check();
    return record;
  }

  /** Saves a change to the connection without canceling running operations, because the change doesn't affect them. */
  async note(
    account: CurrentAccount,
    change: (record: GitHubConnectionRecord) => GitHubConnectionRecord,
    options?: { beginsAnew: boolean },
  ): Promise<void> {
    account.check();
    await this.store.update(account.key, change, options);
  }

  /**
   * Replaces a damaged connection file with an empty one. Only call this if the cloud service has reported whether the
   * GitHub App is connected, because the empty file doesn't contain this information.
   */
  async replaceDamagedFile(account: CurrentAccount): Promise<void> {
    const isSound = await succeeds(this.store.read(account.key));
    if (!isSound) await this.note(account, (record) => record, { beginsAnew: true });
  }

  async change(...change: Parameters<SavedConnection['note']>): Promise<void> {
    await this.note(...change);
    this.recordAccountChange();
  }

  open = (token: string) => this.store.open(token);

  /**
   * Removes the connection to the GitHub App, so that a personal access token or the sign-in of `gh` can be used again.
   */
  clearApp(account: CurrentAccount, options?: { beginsAnew: boolean }): Promise<void> {
    return this.change(
      account,
      ({ credential: _, managedConnection: __, selected, ...rest }) => ({
        ...rest,
        selected: selected === 'app' ? 'cli' : selected,
      }),
      options,
    );
  }
}
