/*
 * Renders the sidebar cards that introduce the Free plan and warn about low credits, along with
 * the texts they derive from counts and dates. The cards hold no state: values and callbacks come
 * in as props, and while `upgrading` is true their action buttons are disabled, so that a second
 * click can't start another action.
 */
import { TriangleAlert } from 'lucide-react';
import { SidebarNudgeCard } from '../../account/nudges/sidebar-nudge-card';
import type { UsageLimitNotice } from '../../account/nudges/usage-limit';
import type { FreePlanWelcome, PlanActions } from '../../account/nudges/use-account-nudges';
import { Button, Icon } from '../../kit';

/**
 * `null` stands for no limit and differs from zero: 0 gives '0 published websites', 1 gives '1
 * published website'.
 */
export const publishedSitesText = (count: number | null): string =>
  count === null
    ? 'unlimited published websites'
    : `${count} published website${count === 1 ? '' : 's'}`;

/** Lists the features of the Free plan for a new user. */
export function FreePlanWelcomeNudge({
  publishedSites,
  upgrading,
  onContinue,
  onUpgrade,
}: FreePlanWelcome) {
  // Closing the card and pressing 'Continue Free' both call `onContinue`, so the caller can't tell
  // them apart.
  return (
    <SidebarNudgeCard
      className="free-plan-welcome-nudge"
      label="You’re on the Free plan"
      dismissLabel="Dismiss Free plan introduction"
      onDismiss={onContinue}
    >
      <h2>You’re on the Free plan</h2>
      <p>
        Your plan includes Vostrel Credits that renew daily and weekly, plus{' '}
        {publishedSitesText(publishedSites)}. Upgrade anytime for more credits.
      </p>
      <div className="sidebar-nudge-card__actions">
        <Button variant="outline" size="sm" disabled={upgrading} onClick={onUpgrade}>
          {upgrading ? 'Opening…' : 'Upgrade'}
        </Button>
        <Button size="sm" disabled={upgrading} onClick={onContinue}>
          Continue Free
        </Button>
      </div>
    </SidebarNudgeCard>
  );
}

/**
 * Shared by all calls, since creating a formatter is costly compared to using it. `undefined`
 * selects the default locale of the runtime, and times are shown in its local time zone.
 */
const resetTime = new Intl.DateTimeFormat(undefined, {
  day: 'numeric',
  month: 'short',
  hour: 'numeric',
  minute: '2-digit',
});

/**
 * Expects null or a string that `Date` can parse, because `format` throws a RangeError for an
 * invalid date.
 */
export const creditsResetText = (resetsAt: string | null): string =>
  resetsAt ? `Resets on ${resetTime.format(new Date(resetsAt))}` : 'Resets automatically';

interface LowCreditsNudgeProps {
  notice: UsageLimitNotice;
  /**
   * `onUpgrade` and `onAddAi` may each be missing. A missing one hides its button, and without
   * both the whole row is left out.
   */
  actions: PlanActions;
  onDismiss(): void;
}

export function LowCreditsNudge({
  notice: { window, usedPercent, remainingPercent, resetsAt },
  actions: { upgrading, onUpgrade, onAddAi },
  onDismiss,
}: LowCreditsNudgeProps) {
  // Any window other than 'daily' is labeled as weekly.
  const label = window === 'daily' ? 'Daily limit' : 'Weekly limit';
  // The text shows `remainingPercent` as given, while the meter computes its value from
  // `usedPercent`. Usage of 85 gives 15, and usage of 130 would give -30, which is raised to 0 to
  // stay within the meter's range. The button for connecting a provider takes the default style
  // only when there is no upgrade button beside it, so one button stands out in either case.
  return (
    <SidebarNudgeCard
      className="low-usage-nudge"
      label="Low on Vostrel Credits"
      dismissLabel="Dismiss Vostrel Credits warning"
      onDismiss={onDismiss}
    >
      <h2>
        <Icon icon={TriangleAlert} size={16} />
        Low on Vostrel Credits
      </h2>
      <p>Your included Vostrel Credits will renew automatically.</p>
      <div className="low-usage-nudge__amount">
        <span>{label}</span>
        <span>{remainingPercent}% left</span>
      </div>
      <meter
        className="low-usage-nudge__meter"
        aria-label={`${label} remaining`}
        min={0}
        max={100}
        value={Math.max(0, 100 - usedPercent)}
      />
      <p>{creditsResetText(resetsAt)}</p>
      {(onUpgrade || onAddAi) && (
        <div className="sidebar-nudge-card__actions">
          {onUpgrade && (
            <Button size="sm" disabled={upgrading} onClick={onUpgrade}>
              {upgrading ? 'Opening…' : 'Upgrade'}
            </Button>
          )}
          {onAddAi && (
            <Button
              variant={onUpgrade ? 'outline' : 'default'}
              size="sm"
              disabled={upgrading}
              onClick={onAddAi}
            >
              Connect an AI provider
            </Button>
          )}
        </div>
      )}
    </SidebarNudgeCard>
  );
}
