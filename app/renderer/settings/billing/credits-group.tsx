/*
 * Draws the credits part of the billing settings: the available balance, the automatic-spending
 * switch, the top-up form and a notice about paused included usage. It holds no state: the typed
 * amount, the busy flags and the handlers come in as props, and typing or clicking only calls back
 * to the owner. A submitted amount goes to `addFunds` as raw text, while the same text is
 * described below the form with its fee. What appears depends mainly on `wallet_spend_mode` and
 * `can_top_up` in the summary.
 */
import type { ReactNode } from 'react';
import type { BillingSummary } from '../../account/billing/billing-api';
import { Button, ErrorBanner, Input, Switch } from '../../kit';
import { SettingRow, SettingsBlock } from '../section-layout';
import { formatCredits } from './dollars';
import { describeTopUp, formatTopUpLimits } from './top-up';
import { PAGE_OPENING } from './use-billing-actions';

interface TopUpProps {
  summary: BillingSummary;
  /**
   * The text exactly as typed, not a number, so that unfinished input such as "25." stays in the
   * field while the user is typing.
   */
  amount: string;
  onAmountChange(amount: string): void;
  /**
   * While this is true, the amount is read-only and the form can't be submitted, so the payment
   * that is being prepared matches the amount on screen.
   */
  opening: boolean;
  addFunds(amount: string): void;
}

function TopUp({ summary, amount, onAmountChange, opening, addFunds }: TopUpProps) {
  // Without a pricing version no payment can start, because the checkout request has to name the
  // terms it was made under. The form then stays visible, but its button asks the user to refresh.
  const { top_up_fee_percent = 0, top_up_pricing_version } = summary;
  const { minimum, maximum } = formatTopUpLimits(summary);
  return (
    <div className="top-up">
      <SettingRow
        title="Add credits"
        description={`A ${top_up_fee_percent}% platform fee applies to this payment.`}
      >
        <form
          className="top-up__payment"
          onSubmit={(event) => {
            // Keeps the browser from handling the submission itself, which would load a new page
            // in the window.
            event.preventDefault();
            // Repeats the conditions that disable the button, so a submit event that arrives in
            // another way doesn't start a payment either. The limits aren't checked here: an
            // amount out of range is still passed on, and `addFunds` has to reject it.
            if (!opening && top_up_pricing_version) addFunds(amount);
          }}
        >
          <span className="top-up__amount">
            <span aria-hidden="true">$</span>
            <Input
              aria-label="Amount to pay in USD"
              inputMode="decimal"
              autoComplete="off"
              value={amount}
              readOnly={opening}
              onChange={({ target }) => onAmountChange(target.value)}
            />
          </span>
          <Button
            type="submit"
            disabled={opening || !top_up_pricing_version}
            disabledReason={opening ? PAGE_OPENING : 'Refresh billing before paying.'}
          >
            {opening ? 'Opening…' : 'Add funds'}
          </Button>
        </form>
      </SettingRow>
      <p className="top-up__terms">
        {`${minimum}–${maximum} per payment.`}
        <span role="status">{describeTopUp(amount, top_up_fee_percent)}</span>
      </p>
    </div>
  );
}

/**
 * Includes the props of the top-up form, which `CreditsGroup` collects with a rest parameter and
 * passes on unchanged.
 */
export interface CreditsGroupProps extends TopUpProps {
  refresh: ReactNode;
  /** The state of the switch “Use credits automatically”. */
  spending: { isOn: boolean; isLocked: boolean; isSaving: boolean; onChange(isOn: boolean): void };
}

/** Shows the account's credits. Renders nothing if there are none and none can be bought. */
export function CreditsGroup({ refresh, spending, ...topUp }: CreditsGroupProps) {
  const {
    can_top_up = false,
    balance_usd = 0,
    reserved_usd = 0,
    available_usd = 0,
    wallet_spend_mode,
    included_usage_configured,
    included_usage_active,
  } = topUp.summary;
  // Reserved credits count too: with a balance of 0 and 3 dollars reserved, the group stays
  // visible so that the user can see where the credits are.
  if (!can_top_up && balance_usd <= 0 && reserved_usd <= 0) return null;
  return (
    <SettingsBlock
      title="Vostrel credits"
      description={
        wallet_spend_mode === 'automatic'
          ? 'Credits are spent automatically before your included allowance.'
          : 'Review your credits and spending settings.'
      }
      actions={refresh}
    >
      <SettingRow
        title="Available credits"
        description={
          reserved_usd > 0 && `${formatCredits(reserved_usd)} reserved for requests in progress`
        }
      >
        <strong className="credits__balance">{formatCredits(available_usd)}</strong>
      </SettingRow>
      {wallet_spend_mode === 'user_choice' && (
        <SettingRow
          title="Use credits automatically"
          description={
            spending.isOn ? 'Credits are enabled for eligible requests.' : 'Credits are disabled.'
          }
        >
          <Switch
            aria-label="Use credits automatically"
            checked={spending.isOn}
            disabled={spending.isLocked}
            // While the choice is being saved, the switch ignores clicks. It uses `aria-disabled` instead of
            // `disabled`, because a switch with `disabled` would lose the focus.
            aria-disabled={spending.isSaving}
            onCheckedChange={(isOn) => spending.isSaving || spending.onChange(isOn)}
          />
        </SettingRow>
      )}
      {can_top_up && <TopUp {...topUp} />}
      {included_usage_configured && !included_usage_active && (
        <ErrorBanner
          tone="info"
          title="Included usage is paused while you have credits"
          description="Your daily and weekly allowance resumes automatically when your credits run out."
        />
      )}
    </SettingsBlock>
  );
}
