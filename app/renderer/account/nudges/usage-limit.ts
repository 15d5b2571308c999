import type { CreditWallet } from '../../services/cloud/credentials/credits';

const WARNING_PERCENT = 90;

/** A warning that the usage included in the plan is almost used up. */
export interface UsageLimitNotice {
  window: 'daily' | 'weekly';
  usedPercent: number;
  remainingPercent: number;
  resetsAt: string | null;
  /**
   * Identifies the warning, so that it stays hidden after the user has dismissed it. The key changes when the usage is
   * reset.
   */
  dismissalKey: string;
}

type Usage = Pick<CreditWallet, 'stale' | 'included_usage'> | null;

/** Lists the weekly and the daily usage limit, without those whose usage is unknown. */
function listUsageWindows(summary: Usage) {
  const usage = summary && !summary.stale ? summary.included_usage : null;
  if (!usage) return [];
  return [
    {
      window: 'weekly' as const,
      used: usage.weekly_used_percent ?? Number.NaN,
      resetsAt: usage.weekly_resets_at,
    },
    {
      window: 'daily' as const,
      used: usage.daily_used_percent ?? Number.NaN,
      resetsAt: usage.daily_resets_at,
    },
  ].filter(({ used }) => Number.isFinite(used) && used >= 0);
}

const getRemainingPercent = (used: number) => Math.max(0, Math.round(100 - used));

/** Returns a warning about the usage limit that is closest to being reached, or null if none is close. */
export function usageLimitNudge(summary: Usage): UsageLimitNotice | null {
  const [fullest] = listUsageWindows(summary)
    .filter(({ used }) => used >= WARNING_PERCENT)
    .sort((a, b) => b.used - a.used);
  if (!fullest) return null;
  const { window, used, resetsAt } = fullest;
  return {
    window,
    usedPercent: Math.min(100, used),
    remainingPercent: getRemainingPercent(used),
    resetsAt: resetsAt && !Number.isNaN(Date.parse(resetsAt)) ? resetsAt : null,
    dismissalKey: `${window}:${resetsAt ?? 'unknown'}`,
  };
}

export function includedUsageRemainingPercent(summary: Usage): number | null {
  const used = listUsageWindows(summary).map((window) => window.used);
  return used.length > 0 ? getRemainingPercent(Math.max(...used)) : null;
}
