/*
 * Shows the daily and weekly allowance of the plan as two meters, with the refresh control and the
 * time of the last confirmed figures in the header. Both parts read the same `credits` object, so
 * they change together after a refresh. Until both percentages are known, a banner takes the place
 * of the meters.
 */
import type { ReactNode } from 'react';
import type { ManagedCredits } from '../../account/billing/use-managed-credits';
import { ErrorBanner } from '../../kit';
import { SettingsBlock } from '../section-layout';
import { UsageMeter } from './usage-meter';

/**
 * Uses the locale and time zone of the user's computer, and leaves out the date.
 */
const formatTime = (moment: string) =>
  new Date(moment).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });

/** Shows what is left of the daily and weekly allowance, if it is known. */
function Allowance({ credits }: { credits: ManagedCredits }) {
  const usage = credits.summary?.included_usage;
  // Compares with undefined because 0 is a valid value: it means that nothing is used yet. If
  // either percentage is missing, neither meter is shown.
  if (usage?.daily_used_percent === undefined || usage.weekly_used_percent === undefined) {
    // A refresh after a failure also counts as loading, so the warning turns into a progress
    // message while a new answer is awaited.
    const isLoading = credits.status === 'loading' || credits.refreshing;
    return (
      <ErrorBanner
        tone={isLoading ? 'info' : 'warning'}
        loading={isLoading}
        title={isLoading ? 'Loading included usage…' : 'Included usage is temporarily unavailable'}
        description="Your plan includes daily and weekly usage. Refresh to check your allowance."
      />
    );
  }
  return (
    <>
      <div className="usage-meters">
        <UsageMeter
          label="Daily allowance"
          usedPercent={usage.daily_used_percent}
          resetAt={usage.daily_resets_at}
        />
        <UsageMeter
          label="Weekly allowance"
          usedPercent={usage.weekly_used_percent}
          resetAt={usage.weekly_resets_at}
        />
      </div>
      {usage.syncing && <ErrorBanner tone="info" loading title="Updating recent usage…" />}
      <p>
        Remaining allowance shows the last confirmed balance. Daily and weekly allowances renew at
        the times shown.
      </p>
    </>
  );
}

/** Shows what is left of the usage that the plan includes. */
export function PlanUsage({ credits, refresh }: { credits: ManagedCredits; refresh: ReactNode }) {
  const confirmedAt = credits.summary?.included_usage?.confirmed_at;
  return (
    <SettingsBlock
      title="Plan usage"
      description="Your remaining daily and weekly allowance."
      actions={
        <div className="billing__refresh">
          {confirmedAt && <small>Updated {formatTime(confirmedAt)}</small>}
          {refresh}
        </div>
      }
    >
      <Allowance credits={credits} />
    </SettingsBlock>
  );
}
