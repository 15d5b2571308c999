/*
 * Keeps an account's choice of git host for new projects in step between the cloud service and the
 * saved GitHub connection record. `sync` and `select` send their request through `ask` and pass
 * the answer to `apply`, which updates the record and reports real changes, while `current` only
 * reads the record. Both compare a shared selection counter, so that an older answer doesn't
 * overwrite a newer choice. The account is fixed when an operation begins and checked again after
 * waits, so one account's answer isn't saved for another.
 */
import { createFence } from '../../../../../../base/common/fence';
import { isRecord } from '../../../../../../base/common/is-record';
import { KeyedQueue } from '../../../../../../base/common/keyed-queue';
import { sendToCloud } from '../../../../../../base/node/cloud-request';
import type { SourceStorageProvider } from '../../../contract/custody';
import type { GitHubBackend } from '../github-backend-request';
import type { CurrentAccount, SavedConnection } from './saved-connection';

export interface SourceProviderOptions {
  backend: GitHubBackend;
  saved: SavedConnection;
  isManagedSourceAvailable: () => Promise<boolean>;
  onChanged: (provider: SourceStorageProvider) => void;
}

const TIMEOUT_MS = 25_000;
const NOT_SAVED = 'Vostrel did not save the source storage setting. Try again.';

export const isSourceCodeStorageProvider = (value: unknown): value is SourceStorageProvider =>
  value === 'vostrel' || value === 'github';

/** The account's default provider for new projects. The cloud service stores it, and this computer keeps a copy. */
export class SourceProviderChoice {
  private readonly writes = new KeyedQueue();
  private selections = 0;

  constructor(private readonly options: SourceProviderOptions) {}

  async current(): Promise<SourceStorageProvider> {
    const { saved } = this.options;
    // The fallback depends on the sign-in: 'vostrel' while nobody is signed in, but 'github' for
    // an account with nothing saved.
    if (!saved.accountKey()) return 'vostrel';
    const { sourceProvider } = await saved.read(saved.begin());
    return sourceProvider === 'vostrel' ? 'vostrel' : 'github';
  }

  /**
   * Returns the default git host for new projects, asking the cloud service only if it isn't cached on this computer.
   */
  async known(): Promise<SourceStorageProvider> {
    const { saved } = this.options;
    const { sourceProvider } = await saved.read(saved.begin());
    // A failed request saves nothing, so this call falls back to `current` and the next one asks
    // the cloud service again.
    return sourceProvider ?? this.sync().catch(() => this.current());
  }

  async sync(): Promise<SourceStorageProvider> {
    const account = this.options.saved.begin();
    const isNewest = createFence(() => this.selections);
    const provider = await this.ask(account, 'GET');
    // An answer that arrives after a new selection has begun is dropped, because it may predate
    // that selection. An unknown provider (null) leaves the record as it is.
    if (provider && isNewest()) await this.apply(account, provider);
    return this.current();
  }

  async select(provider: unknown): Promise<void> {
    if (!isSourceCodeStorageProvider(provider)) throw new Error('Invalid source storage provider.');
    const { saved, isManagedSourceAvailable } = this.options;
    const account = saved.begin();
    // Counted before queueing, so that operations already under way notice it at once. If 'github'
    // and then 'vostrel' are selected quickly, both requests are sent in turn, but only 'vostrel'
    // is applied.
    this.selections += 1;
    const isNewest = createFence(() => this.selections);
    await this.writes.run(account.key, async () => {
      // The account may have changed while this write waited in the queue.
      account.check();
      if (provider === 'vostrel') {
        const isAvailable = await isManagedSourceAvailable().catch(() => false);
        if (!isAvailable) throw new Error('Vostrel Git is not ready in this environment.');
      }
      const savedProvider = await this.ask(account, 'PUT', { source_storage_provider: provider });
      // Also throws if `ask` returns null, so a choice that the cloud service hasn't confirmed
      // isn't saved here.
      if (savedProvider !== provider) throw new Error(NOT_SAVED);
      if (isNewest()) await this.apply(account, provider);
    });
  }

  private async apply(account: CurrentAccount, provider: SourceStorageProvider): Promise<void> {
    const { saved, onChanged } = this.options;
    const { sourceProvider } = await saved.read(account);
    if (sourceProvider === provider) return;
    // Uses `note` rather than `change`, so the connection's generation stays the same and running
    // GitHub operations continue.
    await saved.note(account, (record) => ({ ...record, sourceProvider: provider }));
    // Don't report a change if GitHub is chosen while nothing is saved, because it's already the default.
    if (sourceProvider !== undefined || provider !== 'github') onChanged(provider);
  }

  private async ask(
    account: CurrentAccount,
    method: 'GET' | 'PUT',
    body?: object,
  ): Promise<SourceStorageProvider | null> {
    const { apiBaseUrl, getAccessToken, fetch } = this.options.backend;
    const accessToken = await getAccessToken();
    // The token may already belong to another account if the sign-in changed during the wait, so
    // this check must come before the request.
    account.check();
    if (!accessToken) throw new Error('Sign in to Vostrel to update source storage.');
    const request = { method, body, accessToken, timeoutMs: TIMEOUT_MS };
    const response = await sendToCloud(apiBaseUrl, '/auth/me/preferences', request, fetch).catch(
      () => {
        throw new Error('Could not reach Vostrel. Check your connection and try again.');
      },
    );
    const answer: unknown = await response.json().catch(() => null);
    account.check();
    if (!response.ok || !isRecord(answer)) {
      throw new Error('Could not update source storage. Try again.');
    }
    const { preferences } = answer;
    const provider = isRecord(preferences) ? preferences.source_storage_provider : null;
    return isSourceCodeStorageProvider(provider) ? provider : null;
  }
}
