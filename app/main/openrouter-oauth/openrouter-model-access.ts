import { SharedFlights } from '../../../base/common/single-flight';
import type { LocalProviderCredentialSnapshot } from '../backend/credentials/credential-records';

const CACHE_TTL_MS = 60_000;

export interface ModelAccessOptions {
  /** Returns whether the key has credits, or null if OpenRouter doesn't say. */
  discoverPaidAccess: (apiKey: string) => Promise<boolean | null>;
  /** Called when OpenRouter's models become available or unavailable. */
  onChanged: () => void;
  now?: () => number;
}

/**
 * Decides whether the user can choose OpenRouter's models, which requires a saved key with credits. If several checks
 * run at the same time, only the result of the one that started last counts.
 */
export class OpenRouterModelAccess {
  private cache: { apiKey: string; paid: boolean; checkedAt: number } | null = null;
  private readonly checks = new SharedFlights<unknown>();
  private generation = 0;
  private readonly now: () => number;

  constructor(private readonly options: ModelAccessOptions) {
    this.now = options.now ?? Date.now;
  }

  /** Returns the saved keys. Marks OpenRouter's models as unavailable, unless a recent check has found credits. */
  snapshot(snapshot: LocalProviderCredentialSnapshot): LocalProviderCredentialSnapshot {
    const apiKey = snapshot.credentials.openrouter?.api_key;
    const saved = snapshot.metadata.openrouter;
    if (!apiKey || !saved) return snapshot;
    const isPaid = this.isFresh(apiKey) && this.cache?.paid === true;
    const openrouter = { ...saved, available_model_ids: isPaid ? null : [] };
    return { ...snapshot, metadata: { ...snapshot.metadata, openrouter } };
  }

  /** Returns the saved keys, after asking OpenRouter whether its key has credits. Reuses a recent answer. */
  async refresh(
    snapshot: LocalProviderCredentialSnapshot,
  ): Promise<LocalProviderCredentialSnapshot> {
    const apiKey = snapshot.credentials.openrouter?.api_key;
    if (apiKey && !this.isFresh(apiKey)) {
      await this.checks.run(apiKey, () => this.check(apiKey));
    }
    return this.snapshot(snapshot);
  }

  /** Asks OpenRouter whether the key has credits, even if there is a recent check. */
  async check(apiKey: string): Promise<boolean | null> {
    this.generation += 1;
    const { generation } = this;
    const result = await this.options.discoverPaidAccess(apiKey);
    if (this.generation !== generation) return result;
    const previousCheck = this.cache;
    const paid = result === true;
    this.cache = { apiKey, paid, checkedAt: this.now() };
    if (previousCheck?.apiKey !== apiKey || previousCheck.paid !== paid) this.options.onChanged();
    return result;
  }

  private isFresh(apiKey: string): boolean {
    const { cache } = this;
    return cache?.apiKey === apiKey && Math.abs(this.now() - cache.checkedAt) < CACHE_TTL_MS;
  }
}
