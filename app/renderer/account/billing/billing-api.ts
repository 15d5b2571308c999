import { addQueryParameters, errorWithCode, read } from '../../services/cloud/request';
import { jsonRequest } from '../../services/session/api-fetch';

export interface BillingPlanOption {
  key: string;
  name: string;
  /** The price of the plan, and the number of months that it covers. */
  price?: { amount_cents: number; interval_count: number };
  monthly_credit_cents?: number;
  included_usage?: boolean;
  top_up_enabled?: boolean;
  features?: {
    /** The number of apps that can be published, or null if it is unlimited. */
    deployed_sites?: number | null;
    cloud_agents?: boolean;
    [feature: string]: unknown;
  };
  is_current?: boolean;
  can_purchase?: boolean;
  lookup_key?: string | null;
  action_label?: string;
  disabled_reason?: string | null;
  [field: string]: unknown;
}

export interface BillingSummary {
  enabled: boolean;
  plan_key?: string;
  plan?: string;
  is_default_plan?: boolean;
  can_manage?: boolean;
  can_top_up?: boolean;
  can_redeem_coupon?: boolean;
  balance_usd?: number;
  /** The amount that is reserved for running requests. */
  reserved_usd?: number;
  available_usd?: number;
  /**
   * Whether the plan includes usage that isn't charged to the credits. This usage is only available while
   * `included_usage_active` is true.
   */
  included_usage_configured?: boolean;
  included_usage_active?: boolean;
  default_top_up_cents?: number;
  minimum_top_up_cents?: number;
  maximum_top_up_cents?: number;
  top_up_fee_percent?: number;
  /** The version of the prices to which the user agrees by paying. */
  top_up_pricing_version?: string | null;
  paid_until?: string | null;
  wallet_spend_mode?: 'automatic' | 'user_choice';
  /** How often the window should check how much usage is left. */
  usage_refresh?: {
    after_usage_debounce_ms: number;
    pending_interval_ms: number;
    visible_interval_ms: number;
  };
  plan_options?: BillingPlanOption[];
  [field: string]: unknown;
}

/** What a coupon adds to the account. Amounts are strings such as "5.00", because numbers could lose precision. */
export type CouponBenefit =
  { type: 'wallet_credit'; amount_usd: string } | { type: 'usage_reset'; windows: string[] };

export type CouponResult = { status: 'pending' } | { status: 'applied'; benefit: CouponBenefit };

/** A page of the payment provider. */
export interface HostedPage {
  url: string;
}

const toBillingError = errorWithCode('Billing is not available right now. Try again later.');

export const billingApi = {
  summary: (refresh = false, signal?: AbortSignal) =>
    read<BillingSummary>(
      addQueryParameters('/billing/me', [['refresh', refresh || null]]),
      toBillingError,
      {
        signal,
      },
    ),
  checkout: (paymentCents: number, pricingVersion: string) =>
    read<HostedPage>(
      '/billing/checkout',
      toBillingError,
      jsonRequest('POST', {
        purpose: 'wallet_top_up',
        pricing_version: pricingVersion,
        payment_cents: paymentCents,
      }),
    ),
  subscribe: (lookupKey: string) =>
    read<HostedPage>(
      '/billing/subscribe',
      toBillingError,
      jsonRequest('POST', { lookup_key: lookupKey }),
    ),
  portal: () => read<HostedPage>('/billing/portal', toBillingError, { method: 'POST' }),
  /** Redeems a coupon. Can be called again safely, because requests with the same ID redeem the coupon only once. */
  redeemCoupon: (code: string, requestId: string) =>
    read<CouponResult>(
      '/billing/coupons/redeem',
      toBillingError,
      jsonRequest('POST', { code, request_id: requestId }),
    ),
  entitlements: (signal?: AbortSignal) =>
    read<{ decisions: Record<string, { enabled: boolean } | undefined> }>(
      '/config/entitlements',
      toBillingError,
      { signal },
    ),
};
