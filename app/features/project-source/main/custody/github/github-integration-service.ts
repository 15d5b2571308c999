/*
 * Keeps one account's GitHub sign-ins (the `gh` program, a personal access token and the GitHub
 * App) consistent, and reports their combined state. Methods that change something take the
 * current account with `saved.begin()`, do their slow work, and call `account.check()` before they
 * rely on the result, so that work begun for one account isn't applied to another. The saved
 * record holds the selected method, and a connected App takes precedence over the other two. Only
 * one App sign-in and one App disconnection can run at a time, which the fields `signIn` and
 * `disconnection` track.
 */
import { createFence } from '../../../../../../base/common/fence';
import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import type { SourceStorageProvider } from '../../../contract/custody';
import type {
  GitHubAppConnection,
  GitHubCliConnection,
  GitHubIntegrationStatus,
  GitHubMethod,
  GitHubTokenConnection,
} from '../../../contract/github';
import type { GitHubBackend } from '../github-backend-request';
import { isPersonalAccessToken, projectCreationCredentialRestriction } from './account-checks';
import { AccountPictures, type LoadPicture } from './account-pictures';
import { AppConnectionClient, type AppConnectionOptions } from './app-connection';
import { AppStatus, type AppStatusOptions } from './app-status';
import { type CommandCredentialOptions, CommandCredentials } from './command-credentials';
import type { GitHubConnectionRecord, GitHubConnectionStore } from './connection-store';
import {
  createGitHubIntegrationStatus,
  type GitHubFacts,
  validateGitHubAppInstallUrl,
} from './describe-status';
import { readGitHubCliStatus, readGitIdentityConfigured } from './gh-status';
import type { GitHubCredentialScope, GitHubIntegration } from './github-integration';
import { fetchAccountOfToken } from './personal-token';
import type { GitHubProjectCredentials } from './project-credentials';
import { type CurrentAccount, SavedConnection, usesGitHubApp } from './saved-connection';
import { SourceProviderChoice } from './source-provider';

export interface GitHubIntegrationOptions
  extends Pick<AppConnectionOptions, 'openUrl' | 'onDeviceApproval' | 'wait'> {
  backend: GitHubBackend;
  store: GitHubConnectionStore;
  /**
   * `credential` supplies the App's credentials to commands, and `migrate` takes over tokens that
   * an existing record still contains.
   */
  credentials: Pick<GitHubProjectCredentials, 'credential' | 'migrate'>;
  homeFolder: string;
  focusWindow: () => void;
  loadPicture: LoadPicture;
  isManagedSourceAvailable: () => Promise<boolean>;
  onSourceProviderChanged: (provider: SourceStorageProvider) => void;
  /**
   * Called when a disconnection can no longer be cancelled, before the request that deletes the
   * connection is sent.
   */
  onDisconnectCommitted: () => void;
}

/** Thrown if connecting fails. Contains the state of the account's connections after the failure. */
export class GitHubConnectError extends Error {
  constructor(
    message: string,
    readonly connectionStatus: GitHubIntegrationStatus | undefined,
  ) {
    super(message);
  }
}

/**
 * Thrown when a project can't be created with `gh` or a personal token. The `code` tells a problem
 * with `gh` itself from one with the git identity or the credential.
 */
export class GitHubUnavailableError extends Error {
  constructor(
    readonly code: 'GITHUB_CLI_UNAVAILABLE' | 'GITHUB_IDENTITY_UNAVAILABLE',
    message: string,
  ) {
    super(message);
  }
}

/**
 * Ten minutes. After that, `connect` aborts the sign-in just as `cancel` does.
 */
const LONGEST_SIGN_IN_MS = 600_000;
const COULD_NOT_CONNECT = 'Could not connect GitHub.';
const RECONNECT = 'Reconnect the Vostrel GitHub App in Settings > Code Backup, then retry.';
const APP_IS_IDENTITY = 'Vostrel uses the connected GitHub App as its authorization identity.';
const CHANGED = 'GitHub connection changed. Try again.';
const INVALID_METHOD = 'Invalid GitHub authentication method.';
const SIGN_IN_GH = 'Run gh auth login in your terminal, then refresh.';

/**
 * The errors of `select` for a method that isn't connected.
 */
const NOT_CONNECTED: Record<GitHubMethod, string> = {
  cli: SIGN_IN_GH,
  pat: 'Connect a personal access token first.',
  app: 'Connect the Vostrel GitHub App first.',
};

const isMethod = (value: unknown): value is GitHubMethod =>
  value === 'cli' || value === 'app' || value === 'pat';

/** Manages the account's connections to GitHub, and makes sure that all of them use the same GitHub account. */
export class GitHubIntegrationService implements GitHubIntegration {
  private readonly saved: SavedConnection;
  private readonly connection: AppConnectionClient;
  private readonly app: AppStatus;
  private readonly commands: CommandCredentials;
  private readonly provider: SourceProviderChoice;
  private readonly pictures: AccountPictures;
  /**
   * Set while `connect` runs, including its final status check, and null otherwise. It doubles as
   * the lock against a second sign-in.
   */
  private signIn: AbortController | null = null;
  /**
   * Set while the App is being disconnected. Once `isCommitted` is true, `cancel` leaves the
   * disconnection alone.
   */
  private disconnection: { cancel: AbortController; isCommitted: boolean } | null = null;
  /**
   * Increases whenever a token is submitted or removed, so that an older, slower `connectPat`
   * notices that it's outdated.
   */
  private tokenAttempts = 0;

  constructor(private readonly options: GitHubIntegrationOptions) {
    const { backend, store, credentials } = options;
    // The key combines the service's address and the account, so the same account ID on two
    // services gets two records. Without an account, the key is empty too.
    const saved = new SavedConnection(store, () => {
      const account = backend.getAccountId();
      return account && `${backend.apiBaseUrl}:${account}`;
    });
    // The record holds sealed tokens, which have to be opened before they are handed over. The
    // refresh token may be missing, and is then passed on as it is.
    const migrate: AppStatusOptions['migrate'] = async (
      { accessToken, refreshToken },
      revision,
    ) => {
      const opened = {
        accessToken: await saved.open(accessToken),
        refreshToken: refreshToken && (await saved.open(refreshToken)),
      };
      return credentials.migrate(opened, revision);
    };
    this.saved = saved;
    // Spreading copies only own properties, so a `backend` whose functions sit on a prototype
    // would lose them here.
    this.connection = new AppConnectionClient({ ...backend, ...options });
    // Evaluated on each call, so `AppStatus` sees a sign-in or disconnection that starts after the
    // constructor has run.
    const isChanging = () => this.signIn !== null || this.disconnection !== null;
    this.app = new AppStatus({ saved, connection: this.connection, migrate, isChanging });
    const appCredential: CommandCredentialOptions['appCredential'] = credentials.credential;
    this.commands = new CommandCredentials({ saved, app: this.app, appCredential });
    this.provider = new SourceProviderChoice({
      backend,
      saved,
      isManagedSourceAvailable: options.isManagedSourceAvailable,
      onChanged: options.onSourceProviderChanged,
    });
    this.pictures = new AccountPictures(options.loadPicture);
  }

  /**
   * An arrow function, because `connectPat` passes it on without its object.
   */
  generation = (): number => this.saved.generation();
  commandCredential = (scope: GitHubCredentialScope = {}) => this.commands.forCommand(scope);
  repositoryLookupToken = (fullName: string) => this.commands.forLookup(fullName);
  appIdentity = () => this.app.identity();
  sourceProvider = () => this.provider.current();
  syncSourceProvider = () => this.provider.sync();
  selectSourceProvider = (provider: unknown) => this.provider.select(provider);

  /**
   * Resolves if a project can be created now, and otherwise throws the first obstacle. With the
   * App, only its connection counts. Without it, `gh` must be installed and signed in, git must
   * have an identity, and the selected credential must work.
   */
  async assertProjectCreationReady(): Promise<void> {
    const account = this.saved.begin();
    await this.commands.discover(account);
    if (usesGitHubApp(await this.saved.read(account))) {
      const { connected } = await this.app.read();
      account.check();
      if (connected) return;
      throw new Error(
        'Reconnect the Vostrel GitHub App in Settings > Code Backup before creating this project.',
      );
    }
    const cli = await readGitHubCliStatus();
    if (!cli.installed) {
      const message = 'Install GitHub CLI, then try again.';
      throw new GitHubUnavailableError('GITHUB_CLI_UNAVAILABLE', message);
    }
    if (!cli.connected) {
      const message = cli.error ?? 'Run gh auth login in your terminal, then refresh Code Backup.';
      throw new GitHubUnavailableError('GITHUB_CLI_UNAVAILABLE', message);
    }
    if (!(await this.hasGitIdentity())) {
      const message = 'Configure Git user.name and user.email, then refresh Code Backup.';
      throw new GitHubUnavailableError('GITHUB_IDENTITY_UNAVAILABLE', message);
    }
    try {
      const { credential, selected, personalAccessToken } = await this.saved.read(account);
      // A selected personal token is compared with the `gh` sign-in, because a project's creation
      // is refused if the two don't fit together. A record that still has a `credential` skips
      // this comparison.
      if (!credential && selected === 'pat' && personalAccessToken) {
        const token = await fetchAccountOfToken(await this.saved.open(personalAccessToken));
        account.check();
        const label = 'Personal access token';
        const reason = projectCreationCredentialRestriction(cli, token, label);
        if (reason) throw new Error(reason);
      }
      // The result isn't needed. The call only shows whether a command would get a credential or
      // an error.
      await this.commandCredential();
    } catch (error) {
      // Wraps the restriction thrown above as well, so every failure of this block has the same
      // code.
      const message = getErrorMessage(error) || COULD_NOT_CONNECT;
      throw new GitHubUnavailableError('GITHUB_IDENTITY_UNAVAILABLE', message);
    }
  }

  /**
   * A lighter alternative to `status` that doesn't query `gh`, the App or the token.
   */
  async sourceStatus() {
    const account = this.saved.begin();
    const managedSourceAvailable = await this.isManagedSourceAvailable();
    account.check();
    return { managedSourceAvailable, sourceProvider: await this.provider.known() };
  }

  /**
   * Collects all facts in parallel and combines them into one status. Failures of the App or the
   * token become part of the status instead of rejecting it. With `reconciling`, the source
   * provider is only looked up and not synchronized, which `connect` uses after a failure.
   */
  async status({ reconciling = false } = {}): Promise<GitHubIntegrationStatus> {
    const account = this.saved.begin();
    // The last resort: if synchronizing fails, the known provider is used, and if that can't be
    // read either, "vostrel".
    const knownHere = () => this.sourceProvider().catch(() => 'vostrel' as const);
    const [sourceProvider, cli, hasGitIdentity, managedSourceAvailable, app, pat] =
      await Promise.all([
        reconciling ? knownHere() : this.syncSourceProvider().catch(knownHere),
        readGitHubCliStatus(),
        this.hasGitIdentity(),
        this.isManagedSourceAvailable(),
        this.describeApp(account),
        this.describeToken(account),
      ]);
    account.check();
    // Read after the lookups above, so that a change saved in the meantime appears in the status.
    const record = await this.readLeniently(account);
    const facts = { sourceProvider, managedSourceAvailable, cli, app, pat, hasGitIdentity, record };
    const status = await this.pictures.fill(createGitHubIntegrationStatus(facts));
    // Loading the pictures takes time too, so the account is checked once more before its status
    // is returned.
    account.check();
    return status;
  }

  /**
   * While the App is connected, it's the only method that can be selected: "cli" and "pat" are
   * refused even if they would work.
   */
  async select(method: unknown): Promise<GitHubIntegrationStatus & { selected: GitHubMethod }> {
    if (!isMethod(method)) throw new Error(INVALID_METHOD);
    const account = this.saved.begin();
    const status = await this.status();
    if (status.app.connected && method !== 'app') throw new Error(APP_IS_IDENTITY);
    const chosen: GitHubCliConnection | GitHubAppConnection | GitHubTokenConnection =
      status[method];
    // Not every kind of connection has this field, hence the `in`. A blocked method is reported
    // before a disconnected one, because its reason is more specific.
    if ('blockedReason' in chosen && chosen.blockedReason) throw new Error(chosen.blockedReason);
    if (!chosen.connected) throw new Error(NOT_CONNECTED[method]);
    await this.saved.change(account, (record) => ({ ...record, selected: method }), {
      beginsAnew: true,
    });
    // Reuses the status from before the change, since only the selection differs.
    return { ...status, selected: method };
  }

  /**
   * Signs in with the App, saves it as the selected method, and then confirms the connection with
   * a fresh status. A failure after the two guards is thrown as a `GitHubConnectError`.
   */
  async connect(): Promise<GitHubIntegrationStatus> {
    if (this.disconnection) throw new Error('GitHub disconnection is already in progress.');
    if (this.signIn) throw new Error('GitHub authorization is already in progress.');
    const account = this.saved.begin();
    const signIn = new AbortController();
    this.signIn = signIn;
    const timer = setTimeout(() => signIn.abort(), LONGEST_SIGN_IN_MS);
    try {
      await this.connection.connect(signIn.signal);
      account.check();
      // The sign-in may complete just as the user cancels or the time runs out. Nothing is saved
      // then.
      signIn.signal.throwIfAborted();
      // Removes a `credential` that the record still holds, because the App's connection replaces
      // it.
      await this.saved.change(
        account,
        ({ credential: _, ...record }) => ({
          ...record,
          selected: 'app',
          managedConnection: true,
        }),
        { beginsAnew: true },
      );
      const status = await this.status();
      if (!status.app.connected) {
        throw new Error(
          status.app.error ?? 'GitHub authorization could not be confirmed. Refresh Code Backup.',
        );
      }
      this.options.focusWindow();
      return status;
    } catch (error) {
      // After an abort, the underlying error would only describe the interruption, so a clearer
      // message takes its place.
      const message = signIn.signal.aborted
        ? 'GitHub authorization was cancelled or timed out.'
        : getErrorMessage(error) || COULD_NOT_CONNECT;
      // If another account has signed in, a status would describe the wrong account, so the error
      // carries none.
      const isSameAccount = this.saved.accountKey() === account.key;
      const status = isSameAccount
        ? await this.status({ reconciling: true }).catch(() => undefined)
        : undefined;
      throw new GitHubConnectError(message, status);
    } finally {
      clearTimeout(timer);
      this.signIn = null;
    }
  }

  /**
   * Checks the token with GitHub before saving it. Nothing is saved if the App is in use, or if a
   * newer attempt or another change of the connection overtakes this one.
   */
  async connectPat(value: unknown): Promise<GitHubIntegrationStatus> {
    const token = typeof value === 'string' ? value.trim() : '';
    if (!isPersonalAccessToken(token)) {
      throw new Error('Enter a valid GitHub personal access token.');
    }
    const account = this.saved.begin();
    this.tokenAttempts += 1;
    // Remembers both counters as they are now. If attempt 1 is still waiting for GitHub when
    // attempt 2 raises `tokenAttempts` to 2, attempt 1 finds 2 instead of 1 and fails.
    const isNewest = createFence(() => this.tokenAttempts, this.generation);
    await fetchAccountOfToken(token);
    account.check();
    const record = await this.readLeniently(account);
    // The token is refused even if the App is currently disconnected. Only the advice differs:
    // keep using the App, or reconnect it.
    if (usesGitHubApp(record)) {
      const { connected } = await this.app.read();
      throw new Error(
        connected ? `${APP_IS_IDENTITY} Your saved personal token is kept separately.` : RECONNECT,
      );
    }
    if (!isNewest()) throw new Error(CHANGED);
    const save = (known: GitHubConnectionRecord): GitHubConnectionRecord => {
      // Checks again, because the user may have saved another token or disconnected GitHub in the meantime.
      if (!isNewest()) throw new Error(CHANGED);
      return { ...known, selected: 'pat', personalAccessToken: token };
    };
    await this.saved.change(account, save, { beginsAnew: true });
    return this.status();
  }

  /**
   * Opens GitHub's form for a new token with the scopes `repo` and `workflow` filled in; `%2C` is
   * the comma between them.
   */
  createPat = (): Promise<void> => {
    const { host } = getGitHubAddresses(process.env);
    const query = 'description=Vostrel&scopes=repo%2Cworkflow';
    return this.options.openUrl(`https://${host}/settings/tokens/new?${query}`);
  };

  async disconnect(method: unknown = 'app'): Promise<GitHubIntegrationStatus> {
    if (method === 'app') return this.disconnectApp();
    if (method !== 'pat') throw new Error(INVALID_METHOD);
    const account = this.saved.begin();
    // Makes a `connectPat` that is still running fail, as it would otherwise save a token again
    // after this removal.
    this.tokenAttempts += 1;
    // Removing the token must not leave it selected: "pat" becomes "cli", while "app" stays "app".
    await this.saved.change(
      account,
      ({ personalAccessToken: _, selected, ...record }) => ({
        ...record,
        selected: selected === 'pat' ? 'cli' : selected,
      }),
      { beginsAnew: true },
    );
    return this.status();
  }

  /**
   * Does nothing if neither operation is running, so it can be called at any time.
   */
  cancel = (): void => {
    this.signIn?.abort();
    if (this.disconnection && !this.disconnection.isCommitted) this.disconnection.cancel.abort();
  };

  async manageRepositories(): Promise<void> {
    const status = await this.connection.status();
    // The address comes from the service, so it's validated before a browser opens it.
    const page = validateGitHubAppInstallUrl(status.install_url);
    if (!page) throw new Error('GitHub App installation is unavailable.');
    await this.options.openUrl(page);
  }

  /**
   * Deletes the App's connection on the service first and in the local record second. If the
   * deletion isn't confirmed, the record keeps the App.
   */
  private async disconnectApp(): Promise<GitHubIntegrationStatus> {
    if (this.disconnection) throw new Error('GitHub disconnection is already in progress.');
    this.signIn?.abort();
    const account = this.saved.begin();
    const disconnection = { cancel: new AbortController(), isCommitted: false };
    const { signal } = disconnection.cancel;
    this.disconnection = disconnection;
    try {
      // Only proves that an access token is available. This is the last wait during which the user
      // can still cancel.
      await this.options.backend.getAccessToken();
      account.check();
      signal.throwIfAborted();
      // Must precede the request: once it's sent, the service may have deleted the connection, and
      // "Your connection was kept" could be untrue.
      disconnection.isCommitted = true;
      this.options.onDisconnectCommitted();
      const { connected } = await this.connection.request('', { method: 'DELETE' });
      // A missing or unexpected value counts as unconfirmed too; only an explicit `false` lets the
      // record be cleared.
      if (connected !== false) {
        throw new Error('GitHub disconnection could not be confirmed. Try again.');
      }
      await this.saved.clearApp(account, { beginsAnew: true });
      return await this.status();
    } catch (error) {
      const wasCanceled = signal.aborted && !disconnection.isCommitted;
      if (!wasCanceled) throw error;
      throw new Error('GitHub disconnection was cancelled. Your connection was kept.');
    } finally {
      this.disconnection = null;
    }
  }

  private hasGitIdentity = (): Promise<boolean> =>
    readGitIdentityConfigured(this.options.homeFolder).catch(() => false);

  private isManagedSourceAvailable = (): Promise<boolean> =>
    this.options.isManagedSourceAvailable().catch(() => false);

  /**
   * Treats an unreadable record as one that selects `gh`, so that the status can still be shown.
   * `assertProjectCreationReady` reads strictly instead.
   */
  private readLeniently = (account: CurrentAccount): Promise<GitHubConnectionRecord> =>
    this.saved.read(account).catch(() => ({ selected: 'cli' as const }));

  private async describeApp(account: CurrentAccount): Promise<GitHubFacts['app']> {
    try {
      return { status: await this.app.read() };
    } catch (error) {
      // Uses the last status known for this account, so that a failed lookup doesn't make a
      // configured App look unconfigured.
      const wasConfigured = this.app.lastOf(account.key)?.configured ?? false;
      return { error, wasConfigured };
    }
  }

  /**
   * A token that can't be opened or that GitHub rejects is reported as disconnected, with the
   * reason.
   */
  private async describeToken(account: CurrentAccount): Promise<GitHubTokenConnection> {
    const { personalAccessToken } = await this.readLeniently(account);
    if (!personalAccessToken) return { connected: false };
    try {
      return await fetchAccountOfToken(await this.saved.open(personalAccessToken));
    } catch (error) {
      return { connected: false, error: getErrorMessage(error) };
    }
  }
}
