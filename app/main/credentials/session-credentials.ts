import type { LocalProviderCredentialSnapshot } from '../backend/credentials/credential-records';
import type { OpenRouterModelAccess } from '../openrouter-oauth/openrouter-model-access';
import type { ProviderCredentialStore } from './provider-credential-store';

/** Caches the saved API keys of the signed-in account. */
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

  /** Returns the saved keys. If it isn't known whether the OpenRouter key has credits, asks OpenRouter first. */
  getCheckedSnapshot = async (accountId: string): Promise<LocalProviderCredentialSnapshot> =>
    this.openRouter.refresh(await this.read(accountId));

  /** Reads the saved keys again, after they have changed. */
  async reload(accountId: string): Promise<void> {
    this.cached = null;
    await this.read(accountId);
  }

  /** Clears the cache if it contains the keys of this account. Null clears it for any account. */
  invalidateSessionCredentialCache = (accountId: string | null): void => {
    if (accountId === null || this.cached?.accountId === accountId) this.cached = null;
  };

  private read(accountId: string): Promise<LocalProviderCredentialSnapshot> {
    if (this.cached?.accountId === accountId) return this.cached.snapshot;
    const snapshot = this.store.readLocalProviderCredentialSnapshot(accountId);
    const entry = { accountId, snapshot };
    this.cached = entry;
    snapshot.catch(() => {
      // Removes a failed attempt from the cache, because the key store may only have been locked for a moment.
      if (this.cached === entry) this.cached = null;
    });
    return snapshot;
  }
}
