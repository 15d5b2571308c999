/*
 * Builds the billing section from the summary, the managed credits and the user's preferences. The
 * summary drives the rest: it decides whether anything is shown, proposes the top-up amount, and
 * causes the credits and preferences to be reloaded when it changes. Purchases, payment management
 * and the wallet switch go through useBillingActions, whose opening flag disables the section's
 * refresh and payment buttons. The layout has two forms, depending on whether included usage is
 * active.
 */
import { KeyRound, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useBillingSummary, useManagedCredits } from '../../account/billing/use-managed-credits';
import { useUserPreferences } from '../../account/preferences/user-preferences';
import { Button, ErrorBanner, Icon } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import { useRefetchOnFocus } from '../../services/cloud/use-refetch-on-focus';
import { isServiceOnThisComputer } from '../../services/session/window-settings';
import { SectionHeader, SettingRow, SettingsBlock } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import './billing-settings.css';
import { connectionMethodLabels, joinAlternatives } from './connection-methods';
import { CouponRedeemForm } from './coupon-redeem-form';
import { CreditsGroup } from './credits-group';
import { PlanCards } from './plan-cards';
import { PlanUsage } from './plan-usage';
import { PAGE_OPENING, useBillingActions } from './use-billing-actions';

const DESCRIPTION = 'Compare plans, track usage, and manage model credits.';
const FREE_ON_THIS_COMPUTER =
  'On this computer, Vostrel is free, so there is no usage to track. You pay your AI provider directly.';

/**
 * Returns the amount in the input field, and a function that changes it. The initial amount is the one that the service
 * proposes.
 */
function useTopUpAmount(proposedCents: number | undefined) {
  // Undefined means that nothing has been proposed or typed yet. An emptied field holds ''
  // instead, so the proposal does not come back when the user clears it.
  const [typed, setTyped] = useState<string>();
  // Setting state while rendering makes React render again at once with the new value. That cannot
  // loop, as typed is then defined. 2550 cents become "25.5". A proposal that changes later is
  // ignored.
  if (typed === undefined && proposedCents) setTyped(String(proposedCents / 100));
  return [typed ?? '', setTyped] as const;
}

/**
 * Loads the billing summary and the credits. The summary is also loaded when the window gets the focus. Whenever it has
 * changed, the credits and preferences are loaded again.
 */
function useFreshBilling() {
  const billing = useBillingSummary();
  const credits = useManagedCredits();
  const { refreshPreferences } = useUserPreferences();
  const { data: summary, refetch } = billing;
  // Reading the functions through latest() keeps them out of the effect's dependencies, so a new
  // function from a render does not by itself cause another reload.
  const latest = useLatest({ refreshCredits: credits.refresh, refreshPreferences });
  useEffect(() => {
    if (!summary) return;
    latest().refreshCredits();
    // A failed reload in the background is dropped, as the rejection would otherwise go unhandled.
    latest()
      .refreshPreferences({ background: true })
      .catch(() => {});
  }, [summary, latest]);
  useRefetchOnFocus(refetch);
  return { billing, credits };
}

/**
 * Fetching takes precedence over disabled when the reason is chosen. A failed refresh changes only
 * the tooltip, and the button stays usable for another try.
 */
function RefreshButton({
  isFetching,
  hasFailed,
  disabled,
  onClick,
}: {
  isFetching: boolean;
  hasFailed: boolean;
  disabled: boolean;
  onClick(): void;
}) {
  return (
    <Button
      variant="outline"
      size="sm"
      className="billing__refresh-button"
      aria-label={isFetching ? 'Refreshing billing' : 'Refresh billing'}
      aria-busy={isFetching}
      title={hasFailed ? 'Could not refresh billing. Try again.' : 'Refresh billing'}
      disabled={isFetching || disabled}
      disabledReason={isFetching ? 'Refreshing billing data' : PAGE_OPENING}
      onClick={onClick}
    >
      <Icon icon={RefreshCw} size={14} className={isFetching ? 'is-spinning' : undefined} />
      {isFetching ? 'Refreshing' : 'Refresh'}
    </Button>
  );
}

/** Shows the account's plan, its remaining balance and the available purchases. */
export function BillingSettings({ readiness, openSection }: SettingsSectionProps) {
  const { billing, credits } = useFreshBilling();
  const summary = billing.data;
  const { preferences, hasResolved } = useUserPreferences();
  const { error, opening, savingWallet, ...actions } = useBillingActions(summary, credits.refresh);
  const [amount, setAmount] = useTopUpAmount(summary?.default_top_up_cents);
  // React needs the same hooks in the same order on each render, so the hooks above must stay
  // ahead of this return. The section is empty until the summary has loaded, and also if billing
  // is not enabled.
  if (!summary?.enabled) return null;

  // A missing value counts as inactive. If active, the plan's usage comes first and the credits
  // move to the end. Otherwise the credits take the first place.
  const includedActive = summary.included_usage_active === true;
  // Also runs after a coupon was redeemed. With cancelRefetch off, a request for the summary that
  // is already running is kept instead of being restarted. The credits are refreshed explicitly,
  // because useFreshBilling reloads them only when the summary has changed.
  const refreshAll = () => {
    actions.forgetError();
    void billing.refetch({ cancelRefetch: false });
    credits.refresh();
  };
  // Placed once: in the plan's usage if that is shown, otherwise in the credits group.
  const refresh = (
    <RefreshButton
      isFetching={billing.isFetching}
      hasFailed={billing.isError}
      disabled={opening}
      onClick={refreshAll}
    />
  );
  // The wallet switch follows the preference, and falls back to the credits summary if the
  // preference is null or undefined. With neither, it is off. It stays locked until the
  // preferences have resolved.
  const creditsGroup = (
    <CreditsGroup
      summary={summary}
      refresh={!includedActive && refresh}
      amount={amount}
      onAmountChange={setAmount}
      opening={opening}
      addFunds={actions.addFunds}
      spending={{
        isOn: (preferences.wallet_enabled ?? credits.summary?.wallet_enabled) === true,
        isLocked: !hasResolved,
        isSaving: savingWallet,
        onChange: actions.spendCredits,
      }}
    />
  );
  // Empty while readiness is null or if none of its methods has a label, which hides the provider
  // row below.
  const connections = connectionMethodLabels(readiness);
  return (
    <>
      <SectionHeader
        title="Billing"
        description={
          isServiceOnThisComputer ? `${DESCRIPTION} ${FREE_ON_THIS_COMPUTER}` : DESCRIPTION
        }
        actions={
          summary.can_manage && (
            <Button
              variant="outline"
              disabled={opening}
              disabledReason={PAGE_OPENING}
              onClick={actions.managePayments}
            >
              Manage payments
            </Button>
          )
        }
      />
      {error && <ErrorBanner title={error} />}
      {includedActive ? <PlanUsage credits={credits} refresh={refresh} /> : creditsGroup}
      {summary.can_redeem_coupon && (
        <CouponRedeemForm
          onRedeemed={refreshAll}
          pollInterval={summary.usage_refresh?.pending_interval_ms}
        />
      )}
      <SettingsBlock
        title="Choose your plan"
        description="See exactly what is included in each plan."
      >
        <PlanCards
          options={summary.plan_options ?? []}
          busy={opening}
          includedActive={includedActive}
          paidUntil={summary.paid_until}
          purchase={actions.purchase}
        />
      </SettingsBlock>
      {connections.length > 0 && (
        <div className="billing__provider">
          <SettingRow
            mark={<Icon icon={KeyRound} size={20} />}
            title="Bring your own AI provider"
            description={`Connect ${joinAlternatives(connections)} to use it with Vostrel.`}
          >
            <Button variant="outline" onClick={() => openSection('api-keys')}>
              Connect your AI
            </Button>
          </SettingRow>
        </div>
      )}
      {includedActive && creditsGroup}
    </>
  );
}
