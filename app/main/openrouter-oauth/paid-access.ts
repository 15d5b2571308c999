/*
 * Finds out whether an OpenRouter key can pay for models. It requests the data of the key and of
 * the account's credits at the same time, checks their shape and then compares the numbers.
 * Whatever prevents a clear answer ends in null, which callers must tell apart from false.
 */
import { getAccountServiceUrl } from '../../../base/common/account-services';
import { isRecord } from '../../../base/common/is-record';
import type { Environment } from '../../../base/common/setting-names';

const CREDIT_CHECK_TIMEOUT_MS = 5000;

interface KeyData {
  limit?: unknown;
  limit_remaining: number | null;
}
interface CreditsData {
  total_credits: number;
  total_usage: number;
}

/**
 * Number.isFinite doesn't convert its argument, so the string "5" fails here, as do NaN and
 * Infinity.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);

/** Returns whether OpenRouter's data about the key and the credits have the expected format. */
export function hasCreditResponseShape(data: [unknown, unknown]): data is [KeyData, CreditsData] {
  const [key, credits] = data;
  if (!isRecord(key) || !isRecord(credits)) return false;
  const hasLimit = isNumber(key.limit_remaining);
  // Only two nulls together mean unlimited. A limit of 5 with a null remainder contradicts itself
  // and is rejected.
  const isUnlimited = key.limit === null && key.limit_remaining === null;
  return (
    (hasLimit || isUnlimited) &&
    [credits.total_credits, credits.total_usage].every((value) => isNumber(value) && value >= 0)
  );
}

/**
 * Both the account and the key need something left: 10 in credits with 9.5 used is enough, unless
 * the key's own remainder is 0 or less.
 */
export const hasOpenRouterCredits = (
  { limit_remaining }: KeyData,
  { total_credits, total_usage }: CreditsData,
): boolean => total_credits - total_usage > 0 && (limit_remaining === null || limit_remaining > 0);

/** Returns whether the key has credits, or null if OpenRouter doesn't say. */
export async function discoverOpenRouterPaidAccess(
  apiKey: string,
  env: Environment,
): Promise<boolean | null> {
  const read = async (name: string): Promise<unknown> => {
    const response = await fetch(`${getAccountServiceUrl('openRouterSite', env)}/api/v1/${name}`, {
      headers: { Authorization: `Bearer ${apiKey}` },
      signal: AbortSignal.timeout(CREDIT_CHECK_TIMEOUT_MS),
    });
    // An error status gives null, which then fails the shape check.
    const body: unknown = response.ok ? await response.json() : null;
    return isRecord(body) ? body.data : null;
  };
  try {
    const data: [unknown, unknown] = await Promise.all([read('key'), read('credits')]);
    return hasCreditResponseShape(data) ? hasOpenRouterCredits(...data) : null;
  } catch {
    return null;
  }
}
