import { createFence } from '../../../../../../base/common/fence';
import { succeeds } from '../../../../../../base/common/succeeds';
import type { GitHubConnectionRecord, GitHubConnectionStore } from './connection-store';

/** The account for which something is done; `check` fails once another one is signed in. */
export interface CurrentAccount {
  key: string;
  check(): void;
}

export const ACCOUNT_CHANGED = 'Your Vostrel account changed. Open GitHub settings again.';

/** With it, the App is the way to GitHub, whatever else is there. */
export const isAppRecord = ({ credential, managedConnection, selected }: GitHubConnectionRecord) =>
  credential !== undefined || managedConnection === true || selected === 'app';

/** What is saved for the signed-in account, and a count of its changes. */
export class SavedConnection {
  private changes = 0;

  constructor(
    private readonly store: GitHubConnectionStore,
    /** Null while nobody is signed in. */
    readonly accountKey: () => string | null,
  ) {}

  readonly generation = (): number => this.changes;

  /** GitHub itself has another account than before, or none. */
  hasMoved(): void {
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

  /** Saves what means nothing to operations under way, such as the choice for new projects. */
  async note(
    account: CurrentAccount,
    change: (record: GitHubConnectionRecord) => GitHubConnectionRecord,
    options?: { beginsAnew: boolean },
  ): Promise<void> {
    account.check();
    await this.store.update(account.key, change, options);
  }

  /** Begins anew where the file is damaged. Only for whom the cloud service knows the way to GitHub. */
  async mend(account: CurrentAccount): Promise<void> {
    const isSound = await succeeds(this.store.read(account.key));
    if (!isSound) await this.note(account, (record) => record, { beginsAnew: true });
  }

  async change(...change: Parameters<SavedConnection['note']>): Promise<void> {
    await this.note(...change);
    this.hasMoved();
  }

  open = (token: string) => this.store.open(token);

  /** Without the App's connection, the other ways are open again. */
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
