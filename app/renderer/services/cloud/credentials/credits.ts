/*
 * Fetches the user's credit balance and checks the answer at runtime before handing it on as a
 * `CreditWallet`. `getManagedInferenceCredits` reads it as `unknown`, and `isCreditWallet` decides
 * whether it fits, so a malformed balance ends in an error.
 */
import { addQueryParameters, errorWithCode, read } from '../request';

/** The usage that the user's plan includes, and how much of it has been consumed. */
export interface IncludedUsage {
  has_capacity?: boolean;
  stale?: boolean;
  /** Whether the service is still counting the latest usage. */
  syncing?: boolean;
  confirmed_at?: string | null;
  daily_used_percent?: number;
  weekly_used_percent?: number;
  daily_resets_at?: string | null;
  weekly_resets_at?: string | null;
  [field: string]: unknown;
}

export interface CreditWallet {
  source: 'wallet';
  available_usd: number;
  available_credits: number;
  fetched_at: string;
  expires_at: string;
  /** Whether the balance may be outdated, because the service couldn't request the current balance. */
  stale: boolean;
  credit_models?: string[];
  allowed_models: string[];
  wallet_enabled?: boolean;
  wallet_preference?: boolean | null;
  included_usage?: IncludedUsage | null;
  included_models?: string[];
  [field: string]: unknown;
}

/**
 * `Number.isFinite` doesn't convert its argument, so `'5'`, null and NaN fail, while 0 passes.
 */
const isAmount = (value: unknown) => Number.isFinite(value) && Number(value) >= 0;
const isTime = (value: unknown) => typeof value === 'string' && !Number.isNaN(Date.parse(value));
const isTexts = (value: unknown) =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string');

/**
 * Checks the required fields and `credit_models`, which may be missing but not null. Other
 * optional fields, such as `included_usage`, aren't checked, and their content doesn't affect the
 * result.
 */
export function isCreditWallet(value: unknown): value is CreditWallet {
  if (typeof value !== 'object' || value === null) return false;
  const wallet = value as Readonly<Record<string, unknown>>;
  return (
    wallet.source === 'wallet' &&
    isAmount(wallet.available_usd) &&
    isAmount(wallet.available_credits) &&
    isTime(wallet.fetched_at) &&
    isTime(wallet.expires_at) &&
    typeof wallet.stale === 'boolean' &&
    (wallet.credit_models === undefined || isTexts(wallet.credit_models)) &&
    isTexts(wallet.allowed_models)
  );
}

export async function getManagedInferenceCredits(force = false): Promise<CreditWallet> {
  // `force || null` turns false into null, so `force_refresh` is given as true or null, never as
  // false.
  const answer = await read<unknown>(
    addQueryParameters('/managed-inference/me/credits', [['force_refresh', force || null]]),
    errorWithCode('Credit balance is unavailable.'),
  );
  if (!isCreditWallet(answer)) throw new Error('Credit balance response is invalid.');
  return answer;
}
