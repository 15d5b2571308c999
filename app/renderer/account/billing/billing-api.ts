import { read, withCode, withQuery } from '../../services/cloud/request';
import { jsonRequest } from '../../services/session/api-fetch';

export interface PlanOption {
  key: string;
  name: string;
  can_purchase?: boolean;
  lookup_key?: string | null;
  is_current?: boolean;
  included_usage?: boolean;
  features?: { deployed_sites?: number | null; [feature: string]: unknown };
  [field: string]: unknown;
}

export interface BillingSummary {
  enabled: boolean;
  plan_key?: string;
  plan?: string;
  is_default_plan?: boolean;
  included_usage_configured?: boolean;
  wallet_spend_mode?: 'automatic' | 'user_choice';
  /** How often the service wants to be asked what is left. */
  usage_refresh?: {
    after_usage_debounce_ms: number;
    pending_interval_ms: number;
    visible_interval_ms: number;
  };
  plan_options?: PlanOption[];
  [field: string]: unknown;
}

const refusal = withCode('Billing is unavailable.');

export const billingApi = {
  summary: (refresh = false, signal?: AbortSignal) =>
    read<BillingSummary>(withQuery('/billing/me', [['refresh', refresh || null]]), refusal, {
      signal,
    }),
  /** Answers the page on which the plan is paid. */
  subscribe: (lookupKey: string) =>
    read<{ url: string }>(
      '/billing/subscribe',
      refusal,
      jsonRequest('POST', { lookup_key: lookupKey }),
    ),
  entitlements: (signal?: AbortSignal) =>
    read<{ decisions: Record<string, { enabled: boolean } | undefined> }>(
      '/config/entitlements',
      refusal,
      { signal },
    ),
};
