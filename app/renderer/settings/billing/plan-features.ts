/*
 * Turns a plan into the fixed list of feature rows on its card. Each row is present even if the
 * plan lacks the feature, so that cards can be compared line by line.
 */
import type { BillingPlanOption } from '../../account/billing/billing-api';
import { formatPrice } from './dollars';

export interface PlanFeature {
  label: string;
  detail: string;
  included: boolean;
  /**
   * Set only together with `included`: the plan has the feature, but it can't be used at the
   * moment.
   */
  paused?: boolean;
}

const publishedSites = (sites: number | null) =>
  sites === null
    ? 'Unlimited published sites'
    : `${sites} published ${sites === 1 ? 'site' : 'sites'}`;

export function getPlanFeatures(
  plan: BillingPlanOption,
  isIncludedUsageActive: boolean,
): PlanFeature[] {
  const { included_usage = false, monthly_credit_cents = 0, top_up_enabled = false } = plan;
  // The default replaces only a missing value. A null stays null and means an unlimited number of
  // sites, whereas a missing one becomes 0 and counts as not included.
  const { cloud_agents = false, deployed_sites = 0 } = plan.features ?? {};
  // Only the account's current plan can be paused; other plans show what they would offer.
  const isPaused = included_usage && plan.is_current === true && !isIncludedUsageActive;
  const usage = isPaused ? 'Paused while you have credits' : 'Available';
  return [
    {
      label: 'Included usage',
      included: included_usage,
      paused: isPaused,
      detail: included_usage ? usage : 'Not included',
    },
    {
      label: 'Monthly credits',
      included: monthly_credit_cents > 0,
      detail:
        monthly_credit_cents > 0
          ? `${formatPrice(monthly_credit_cents)} included each month`
          : 'Not included',
    },
    {
      label: 'Cloud agents',
      included: cloud_agents,
      detail: cloud_agents ? 'Included' : 'Not included',
    },
    {
      label: 'Publishing',
      included: deployed_sites === null || deployed_sites > 0,
      detail: publishedSites(deployed_sites),
    },
    {
      label: 'Add-on credits',
      included: top_up_enabled,
      detail: top_up_enabled ? 'Available' : 'Not available',
    },
  ];
}
