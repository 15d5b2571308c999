import type { LocalProviderCredentialSnapshot } from '../backend/credentials/credential-records';
import type { OpenRouterModelAccess } from '../openrouter-oauth/openrouter-model-access';
import type { ProviderCredentialStore } from './provider-credential-store';

/** The saved keys of the account that is signed in, read once and again after each change. */
export class SessionCredentials {
  private cached: { accountId: string; snapshot: Promise<LocalProviderCredentialSnapshot> } | null =
    null;

  constructor(
    private readonly store: Pick<ProviderCredentialStore, 'readLocalProviderCredentialSnapshot'>,
    private readonly openRouter: Pick<OpenRouterModelAccess, 'snapshot' | 'refresh'>,
  ) {}

  getSessionCredentialSnapshot = async (
    accountId: string,
  ): Promise<LocalProviderCredentialSnapshot> =>
    this.openRouter.snapshot(await this.read(accountId));

  /** Asks OpenRouter first whether its key can pay, when that is not known. */
  getCheckedSnapshot = async (accountId: string): Promise<LocalProviderCredentialSnapshot> =>
    this.openRouter.refresh(await this.read(accountId));

  /** What the store holds has changed. */
  async reload(accountId: string): Promise<void> {
    this.cached = null;
    await this.read(accountId);
  }

  /** Without an account, whatever it is. */
  invalidateSessionCredentialCache = (accountId: string | null): void => {
    if (accountId === null || this.cached?.accountId === accountId) this.cached = null;
  };

  private read(accountId: string): Promise<LocalProviderCredentialSnapshot> {
    if (this.cached?.accountId === accountId) return this.cached.snapshot;
    const snapshot = this.store.readLocalProviderCredentialSnapshot(accountId);
    const entry = { accountId, snapshot };
    this.cached = entry;
    snapshot.catch(() => {
      // A key store that was locked may be open the next time.
      if (this.cached === entry) this.cached = null;
    });
    return snapshot;
  }
}
