/*
 * Draws the plans as a list of cards with a price, a purchase button and a feature list, or a
 * warning if there are no plans to offer. `PlanCards` passes its remaining props unchanged to each
 * card, so `busy` blocks the buttons of all plans at once. A click hands the plan's lookup key to
 * `purchase`, and the feature rows come from `getPlanFeatures`.
 */
import { Check, Gem, Leaf, Minus, Pause } from 'lucide-react';
import type { BillingPlanOption } from '../../account/billing/billing-api';
import { Button, Card, classNames, ErrorBanner, Icon } from '../../kit';
import { formatPrice } from './dollars';
import { getPlanFeatures, type PlanFeature } from './plan-features';
import './plan-cards.css';
import { PAGE_OPENING } from './use-billing-actions';

/**
 * Paused has to be tested first: a paused feature is still an included one, so it would otherwise
 * get the check mark.
 */
const featureIcon = ({ included, paused }: PlanFeature) => {
  if (paused) return Pause;
  return included ? Check : Minus;
};

const PlanFeatureItem = (feature: PlanFeature) => (
  <li className={classNames('plan__feature', !feature.included && 'is-missing')}>
    <Icon icon={featureIcon(feature)} size={14} />
    <strong>{feature.label}</strong>
    <small>{feature.detail}</small>
  </li>
);

interface PlanCardsProps {
  options: BillingPlanOption[];
  /** Whether a payment page is about to open. */
  busy: boolean;
  /**
   * Whether the included usage can be used now. It only affects the current plan, whose usage row
   * is shown as paused if this is false.
   */
  includedActive: boolean;
  /**
   * The end of the paid access, shown below the current plan only. Nothing is shown if it is null
   * or missing.
   */
  paidUntil?: string | null;
  purchase(lookupKey: string): void;
}

function PlanCard({
  plan,
  busy,
  includedActive,
  paidUntil,
  purchase,
}: Omit<PlanCardsProps, 'options'> & { plan: BillingPlanOption }) {
  const { name, can_purchase, lookup_key, disabled_reason } = plan;
  // A plan without a price is shown as free: "$0.00 / month" with the leaf icon. A price of 4500
  // cents with an interval count of 3 reads "$45.00 / 3 months".
  const { amount_cents, interval_count } = plan.price ?? { amount_cents: 0, interval_count: 1 };
  const isPaid = amount_cents > 0;
  return (
    <li>
      <Card
        role="group"
        aria-label={`${name} plan`}
        data-current={plan.is_current}
        className="plan"
      >
        <p className="plan__price">
          <Icon icon={isPaid ? Gem : Leaf} className={isPaid ? 'plan__paid' : undefined} />
          <strong>{formatPrice(amount_cents)}</strong>
          {interval_count === 1 ? '/ month' : `/ ${interval_count} months`}
        </p>
        <h3>{name}</h3>
        <Button
          variant={can_purchase ? 'default' : 'outline'}
          disabled={busy || !can_purchase || !lookup_key}
          disabledReason={disabled_reason ?? (busy ? PAGE_OPENING : undefined)}
          onClick={() => lookup_key && purchase(lookup_key)}
        >
          {plan.action_label}
        </Button>
        <ul>
          {getPlanFeatures(plan, includedActive).map((feature) => (
            <PlanFeatureItem key={feature.label} {...feature} />
          ))}
        </ul>
      </Card>
      {plan.is_current && paidUntil && (
        <p className="plan__until">Access through {new Date(paidUntil).toLocaleDateString()}</p>
      )}
    </li>
  );
}

/** The plans that the account can have, with their prices and features. */
export function PlanCards({ options, ...card }: PlanCardsProps) {
  // An empty list means that the options couldn't be shown, so the user gets a hint to refresh
  // instead of a blank space.
  if (options.length === 0) {
    return (
      <ErrorBanner
        tone="warning"
        title="Plan options are temporarily unavailable"
        description="Refresh billing to load the plans available for this account."
      />
    );
  }
  return (
    <ul className="plans">
      {options.map((plan) => (
        <PlanCard key={plan.key} plan={plan} {...card} />
      ))}
    </ul>
  );
}
