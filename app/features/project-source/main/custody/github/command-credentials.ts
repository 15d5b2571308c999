import { createFence } from '../../../../../../base/common/fence';
import { SharedFlights } from '../../../../../../base/common/single-flight';
import type { AppConnectionStatus } from './app-connection';
import { type AppStatus, getGitHubAccount } from './app-status';
import type {
  GitHubAccount,
  GitHubCommandCredential,
  GitHubCredentialScope,
} from './github-integration';
import { fetchAccountOfToken } from './personal-token';
import { type CurrentAccount, type SavedConnection, usesGitHubApp } from './saved-connection';

export interface CommandCredentialOptions {
  saved: SavedConnection;
  app: AppStatus;
  /** Requests a credential of the GitHub App from the cloud service. */
  appCredential: (
    scope: GitHubCredentialScope,
    account: GitHubAccount,
    generation: number,
  ) => Promise<GitHubCommandCredential>;
}

const DISCOVERY_VALID_MS = 300_000;
const NO_TOKEN: GitHubCommandCredential = { token: null };

interface Discovery {
  /** Identifies the Vostrel account. */
  key: string;
  validUntil: number;
  run: Promise<unknown>;
}

/** Chooses the credential that git and `gh` use for GitHub. */
export class CommandCredentials {
  private discovery: Discovery | null = null;
  private readonly verifications = new SharedFlights<GitHubCommandCredential>();

  constructor(private readonly options: CommandCredentialOptions) {}

  /** Checks whether the user has connected the GitHub App on another computer. Doesn't repeat a recent check. */
  async discover(account: CurrentAccount): Promise<void> {
    const { app } = this.options;
    const record = await app.record(account);
    if (usesGitHubApp(record)) return;
    let { discovery } = this;
    const isRecent = discovery?.key === account.key && performance.now() < discovery.validUntil;
    if (!discovery || !isRecent) {
      discovery = this.startDiscovery(account.key);
    }
    await discovery.run;
    account.check();
  }

  private startDiscovery(key: string): Discovery {
    const discovery = {
      key,
      validUntil: performance.now() + DISCOVERY_VALID_MS,
      run: this.options.app.identity(),
    };
    this.discovery = discovery;
    discovery.run.catch(() => {
      if (this.discovery === discovery) this.discovery = null;
    });
    return discovery;
  }

  async forCommand(scope: GitHubCredentialScope): Promise<GitHubCommandCredential> {
    const { saved } = this.options;
    if (!saved.accountKey()) return NO_TOKEN;
    const account = saved.begin();
    await this.discover(account);
    const name = JSON.stringify([account.key, saved.generation(), scope]);
    return this.verifications.run(name, () => this.choose(account, scope));
  }

  /**
   * Returns the App's token for looking up a repository, or null if the App isn't connected. Never uses the saved token
   * or the `gh` sign-in.
   */
  async forLookup(repository: string): Promise<string | null> {
    const { saved, app, appCredential } = this.options;
    if (!saved.accountKey()) return null;
    const account = saved.begin();
    const status = await app.read();
    // Must come after `app.read`, which may change `saved.generation`.
    const isUnchanged = createFence(saved.generation);
    const check = () => {
      account.check();
      if (!isUnchanged()) throw new Error('GitHub connection changed. Choose the folder again.');
    };
    check();
    if (!status.connected) return null;
    const scope = { repository, purpose: 'read' as const };
    const { token } = await appCredential(scope, getGitHubAccount(status), saved.generation());
    check();
    return token;
  }

  private async choose(
    account: CurrentAccount,
    scope: GitHubCredentialScope,
  ): Promise<GitHubCommandCredential> {
    const { saved, app } = this.options;
    let isUnchanged = createFence(saved.generation);
    let record = await saved.read(account);
    const status = usesGitHubApp(record) ? await app.read({ forCommand: true }) : null;
    account.check();
    if (status) {
      // Restarts the check with the current value of `saved.generation`. `app.read` may have changed this value, and
      // that must not count as an error.
      isUnchanged = createFence(saved.generation);
      if (status.state === 'disconnected') record = await saved.read(account);
    }
    const check = () => {
      account.check();
      if (!isUnchanged()) throw new Error('GitHub connection changed. Try again.');
    };

    if (status?.connected) {
      check();
      const credential = await this.requestAppCredential(scope, status);
      check();
      return credential;
    }
    if (record.credential) {
      throw new Error(
        'The saved GitHub connection is unusable. Reconnect in Settings > Code Backup.',
      );
    }
    if (usesGitHubApp(record)) {
      throw new Error('Connect the Vostrel GitHub App in Settings > Code Backup, then retry.');
    }
    check();
    if (record.selected !== 'pat') return NO_TOKEN;
    if (!record.personalAccessToken) {
      throw new Error('Connect a personal access token in Settings > Code Backup.');
    }
    const token = await saved.open(record.personalAccessToken);
    await fetchAccountOfToken(token);
    check();
    return { token };
  }

  private async requestAppCredential(
    scope: GitHubCredentialScope,
    status: AppConnectionStatus,
  ): Promise<GitHubCommandCredential> {
    const { saved, app, appCredential } = this.options;
    try {
      return await appCredential(scope, getGitHubAccount(status), saved.generation());
    } catch (error) {
      // Marks the App's status as outdated, because the App may have been disconnected on another computer.
      app.markOutdated();
      throw error;
    }
  }
}
