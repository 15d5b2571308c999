/*
 * Chooses the notice about included usage from the state of the credits. The checks depend on
 * their order: the first match wins, and the last notice covers whatever remains.
 */
import type { ManagedCredits } from './use-managed-credits';

const INCLUDED = 'Your plan includes models without an API key.';

type UsageState = Pick<ManagedCredits, 'status' | 'summary' | 'billing'>;

/** Explains why the models that the plan includes can't be used. Returns null if they can. */
export function includedUsageNotice({
  status,
  summary,
  billing,
}: UsageState): { title: string; message: string } | null {
  if (!billing?.enabled || !billing.included_usage_configured) return null;
  if (status === 'loading') {
    return {
      title: 'Checking included usage',
      message: `${INCLUDED} Checking your remaining allowance.`,
    };
  }
  const usage = summary?.included_usage;
  // Both the wallet and the usage inside it can be marked as stale, and either one makes the usage
  // unconfirmed.
  const isCurrent = status === 'ready' && !summary?.stale && usage && !usage.stale;
  // Capacity takes precedence over the percentages below.
  if (isCurrent && usage.has_capacity) return null;
  if (!isCurrent || usage.syncing) {
    return {
      title: 'Included usage could not be confirmed',
      message: `${INCLUDED} Refresh usage to check your remaining allowance and restore access.`,
    };
  }
  // The fuller allowance decides, and a missing value counts as 0: 40 daily and 100 weekly give
  // 100.
  const usedPercent = Math.max(usage.daily_used_percent ?? 0, usage.weekly_used_percent ?? 0);
  if (usedPercent >= 100) {
    return {
      title: 'Included allowance reached',
      message:
        'Your daily or weekly allowance has been used. Included models will be available when it resets. See Settings → Billing for reset times.',
    };
  }
  // Reached if the usage is current and has no capacity, but both percentages are below 100, such
  // as 99.
  return {
    title: 'Included models are temporarily unavailable',
    message:
      'Refresh usage to check your included-model access. You do not need to enable credits to use your included allowance.',
  };
}
