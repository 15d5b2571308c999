/*
 * Answers requests about billing, entitlements and credits with fixed data for one free plan, and
 * refuses payments with status 409. The summary and the decision about cloud agents both take
 * their values from the plan constant, so they agree with each other. Only the credits answer
 * changes between requests, because its timestamps come from the clock that the caller passes in.
 */
import { CloudError, type CloudServiceModule } from '../service-module';

/**
 * Sets how long a credits answer counts as fresh, in milliseconds: one fetched at 12:00:00 expires
 * at 12:01:00.
 */
const WALLET_READ_FOR = 60_000;

/** The only plan of the local service: it includes everything that the service can do, and costs nothing. */
const LOCAL_PLAN = {
  key: 'local',
  name: 'Local',
  price: { amount_cents: 0, interval_count: 1 },
  monthly_credit_cents: 0,
  top_up_enabled: false,
  features: { deployed_sites: null, cloud_agents: false },
  is_current: true,
  can_purchase: false,
  lookup_key: null,
  action_label: 'Current plan',
  disabled_reason: null,
};

/**
 * The same object answers each request, so handlers must not modify it. Its key, name and plan
 * option come from LOCAL_PLAN, so a change to the plan belongs there.
 */
const SUMMARY = {
  enabled: true,
  plan_key: LOCAL_PLAN.key,
  plan: LOCAL_PLAN.name,
  is_default_plan: false,
  can_manage: false,
  can_top_up: false,
  can_redeem_coupon: false,
  balance_usd: 0,
  reserved_usd: 0,
  available_usd: 0,
  wallet_spend_mode: 'automatic',
  default_top_up_cents: 0,
  minimum_top_up_cents: 0,
  maximum_top_up_cents: 0,
  top_up_fee_percent: 0,
  top_up_pricing_version: null,
  usage_refresh: {
    after_usage_debounce_ms: 3000,
    pending_interval_ms: 10_000,
    visible_interval_ms: 5 * 60_000,
  },
  paid_until: null,
  plan_options: [LOCAL_PLAN],
};

const PAYMENTS = [
  '/billing/checkout',
  '/billing/subscribe',
  '/billing/portal',
  '/billing/coupons/redeem',
];

/** Responds to requests about plans and payments. The local service has only one plan, which is free. */
export function createBillingModule(now: () => number): CloudServiceModule {
  return {
    name: 'billing',
    routes(app) {
      app.get('/billing/me', (c) => c.json(SUMMARY));
      // Hono accepts a list of paths here, so a new payment address only has to be added to
      // PAYMENTS.
      app.on('POST', PAYMENTS, () => {
        throw new CloudError(
          409,
          'payments_not_offered',
          'You can’t buy anything or use coupons with the “Local” plan.',
        );
      });
      app.get('/config/entitlements', (c) =>
        c.json({
          decisions: {
            cloud_agents: { enabled: LOCAL_PLAN.features.cloud_agents },
            voice_input: { enabled: false },
          },
        }),
      );
      app.get('/managed-inference/me/credits', (c) => {
        const time = new Date(now()).toISOString();
        return c.json({
          source: 'wallet',
          available_usd: 0,
          available_credits: 0,
          fetched_at: time,
          expires_at: new Date(now() + WALLET_READ_FOR).toISOString(),
          stale: false,
          allowed_models: [],
          credit_models: [],
          included_models: [],
          included_usage: null,
          wallet_enabled: false,
          wallet_preference: null,
        });
      });
    },
  };
}
