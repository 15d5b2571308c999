import { read, withCode, withQuery } from '../../services/cloud/request';
import { jsonRequest } from '../../services/session/api-fetch';

export interface BillingPlanOption {
  key: string;
  name: string;
  /** For so many months. */
  price?: { amount_cents: number; interval_count: number };
  monthly_credit_cents?: number;
  included_usage?: boolean;
  top_up_enabled?: boolean;
  features?: {
    /** Null without a limit. */
    deployed_sites?: number | null;
    cloud_agents?: boolean;
    [feature: string]: unknown;
  };
  is_current?: boolean;
  can_purchase?: boolean;
  /** Names the plan to the checkout. */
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
  /** Held for requests that are still running. */
  reserved_usd?: number;
  available_usd?: number;
  /** The plan has an allowance; it rests while it is not active. */
  included_usage_configured?: boolean;
  included_usage_active?: boolean;
  default_top_up_cents?: number;
  minimum_top_up_cents?: number;
  maximum_top_up_cents?: number;
  top_up_fee_percent?: number;
  /** Whoever pays agrees to these prices. */
  top_up_pricing_version?: string | null;
  paid_until?: string | null;
  wallet_spend_mode?: 'automatic' | 'user_choice';
  /** How often the service wants to be asked what is left. */
  usage_refresh?: {
    after_usage_debounce_ms: number;
    pending_interval_ms: number;
    visible_interval_ms: number;
  };
  plan_options?: BillingPlanOption[];
  [field: string]: unknown;
}

/** An amount is decimal text: it stays exact. */
export type CouponBenefit =
  { type: 'wallet_credit'; amount_usd: string } | { type: 'usage_reset'; windows: string[] };

export type CouponResult = { status: 'pending' } | { status: 'applied'; benefit: CouponBenefit };

/** A page of the payment provider. */
export interface HostedPage {
  url: string;
}

const refusal = withCode('Billing is unavailable.');

export const billingApi = {
  summary: (refresh = false, signal?: AbortSignal) =>
    read<BillingSummary>(withQuery('/billing/me', [['refresh', refresh || null]]), refusal, {
      signal,
    }),
  checkout: (paymentCents: number, pricingVersion: string) =>
    read<HostedPage>(
      '/billing/checkout',
      refusal,
      jsonRequest('POST', {
        purpose: 'wallet_top_up',
        pricing_version: pricingVersion,
        payment_cents: paymentCents,
      }),
    ),
  subscribe: (lookupKey: string) =>
    read<HostedPage>('/billing/subscribe', refusal, jsonRequest('POST', { lookup_key: lookupKey })),
  portal: () => read<HostedPage>('/billing/portal', refusal, { method: 'POST' }),
  /** The same request is carried out once, however often it is sent. */
  redeemCoupon: (code: string, requestId: string) =>
    read<CouponResult>(
      '/billing/coupons/redeem',
      refusal,
      jsonRequest('POST', { code, request_id: requestId }),
    ),
  entitlements: (signal?: AbortSignal) =>
    read<{ decisions: Record<string, { enabled: boolean } | undefined> }>(
      '/config/entitlements',
      refusal,
      { signal },
    ),
};
