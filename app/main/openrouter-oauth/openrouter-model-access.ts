import { SharedFlights } from '../../../base/common/single-flight';
import type { LocalProviderCredentialSnapshot } from '../backend/credentials/credential-records';

const CACHE_TTL_MS = 60_000;

export interface ModelAccessOptions {
  /** Returns whether the key has credits, or null if OpenRouter doesn't say. */
  discoverPaidAccess: (apiKey: string) => Promise<boolean | null>;
  /**
   * Called after OpenRouter's first answer about a key, and whenever the answer changes. `availableModelIds` must be
   * saved with the key, so that it still applies after a restart. It is null if the key works for all models.
   */
  onChanged: (apiKey: string, availableModelIds: string[] | null) => void;
  now?: () => number;
}

/** What OpenRouter has said about the credits of an API key. */
interface KeyCredits {
  /** Null until OpenRouter has answered. */
  hasCredits: boolean | null;
  /** When the last check ended, even if it failed. */
  checkedAt: number;
  /** The number of the check that found out whether the key has credits. */
  answeredCheck: number;
}

const getAvailableModelIds = (hasCredits: boolean) => (hasCredits ? null : []);

/**
 * Decides whether the user can choose OpenRouter's models, which requires a saved key with credits. Once a check has
 * found credits, the models stay available until a later check finds none, also after a restart. A failed check changes
 * nothing. Otherwise, chats would switch to another model whenever OpenRouter can't be reached.
 */
export class OpenRouterModelAccess {
  /** The credits of each API key. Accounts have different keys, and a new key is checked before it is saved. */
  private readonly credits = new Map<string, KeyCredits>();
  private readonly checks = new SharedFlights<unknown>();
  private startedChecks = 0;
  private readonly now: () => number;

  constructor(private readonly options: ModelAccessOptions) {
    this.now = options.now ?? Date.now;
  }

  /** Returns the saved keys, with OpenRouter's models as available or unavailable according to the last answer. */
  snapshot(snapshot: LocalProviderCredentialSnapshot): LocalProviderCredentialSnapshot {
    const apiKey = snapshot.credentials.openrouter?.api_key;
    const saved = snapshot.metadata.openrouter;
    if (!apiKey || !saved) return snapshot;
    const hasCredits = this.credits.get(apiKey)?.hasCredits ?? null;
    // Until OpenRouter answers, the answer that was saved with the key applies.
    if (hasCredits === null) return snapshot;
    const openrouter = { ...saved, available_model_ids: getAvailableModelIds(hasCredits) };
    return { ...snapshot, metadata: { ...snapshot.metadata, openrouter } };
  }

  /** Returns the saved keys, after asking OpenRouter whether its key has credits. Reuses a recent answer. */
  async refresh(
    snapshot: LocalProviderCredentialSnapshot,
  ): Promise<LocalProviderCredentialSnapshot> {
    const apiKey = snapshot.credentials.openrouter?.api_key;
    if (apiKey && !this.wasCheckedRecently(apiKey)) {
      await this.checks.run(apiKey, () => this.check(apiKey));
    }
    return this.snapshot(snapshot);
  }

  /** Asks OpenRouter whether the key has credits, even if there is a recent check. */
  async check(apiKey: string): Promise<boolean | null> {
    this.startedChecks += 1;
    const check = this.startedChecks;
    const result = await this.options.discoverPaidAccess(apiKey);
    const known = this.credits.get(apiKey) ?? { hasCredits: null, answeredCheck: 0 };
    // Ignores the answer if a check that started later has already been answered.
    const isNews = result !== null && check > known.answeredCheck;
    const current = isNews ? { hasCredits: result, answeredCheck: check } : known;
    this.credits.set(apiKey, { ...current, checkedAt: this.now() });
    if (current.hasCredits !== null && current.hasCredits !== known.hasCredits) {
      this.options.onChanged(apiKey, getAvailableModelIds(current.hasCredits));
    }
    return result;
  }

  private wasCheckedRecently(apiKey: string): boolean {
    const checkedAt = this.credits.get(apiKey)?.checkedAt;
    return checkedAt !== undefined && Math.abs(this.now() - checkedAt) < CACHE_TTL_MS;
  }
}
