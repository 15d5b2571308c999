/*
 * Tests the decisions behind the billing messages: which notice explains the included usage, which
 * status the credits get after a failed read, and which URLs count as payment pages. The tested
 * functions are called directly with plain objects, so neither React nor a cloud service is
 * involved.
 */
import { expect, it } from 'vitest';
import type { IncludedUsage } from '../../services/cloud/credentials/credits';
import { ApiResponseError } from '../../services/session/api-error';
import { includedUsageNotice } from './included-usage-notice';
import { isPaymentPage } from './payment-page';
import { getCreditsStatus } from './use-managed-credits';

const billing = { enabled: true, included_usage_configured: true };
/**
 * The cast to `never` lets this partial wallet stand in wherever a complete one is expected.
 */
const wallet = (included_usage: IncludedUsage | null, stale = false) =>
  ({ stale, included_usage }) as never;

// Each state overrides the defaults of the test. With `has_capacity`, there is no notice even at
// 100 percent, while 99 percent without it leads to the general message.
it.each([
  ['billing is disabled', { billing: { enabled: false } }, undefined],
  ['the usage is still loading', { status: 'loading' }, 'Checking included usage'],
  [
    'there is usage left',
    { summary: wallet({ has_capacity: true, daily_used_percent: 100 }) },
    undefined,
  ],
  [
    'the last known usage is outdated',
    { summary: wallet({ has_capacity: true }, true) },
    /could not be confirmed/,
  ],
  [
    'the usage is still being calculated',
    { summary: wallet({ syncing: true }) },
    /could not be confirmed/,
  ],
  ['the credits could not be loaded', { status: 'error', summary: null }, /could not be confirmed/],
  [
    'the daily usage is exhausted',
    { summary: wallet({ daily_used_percent: 100 }) },
    /allowance reached/,
  ],
  [
    'the reason is unknown',
    { summary: wallet({ weekly_used_percent: 99 }) },
    /temporarily unavailable/,
  ],
] as const)('explains whether the included usage is available if %s', (_case, state, title) => {
  const notice = includedUsageNotice({ status: 'ready', summary: null, billing, ...state });
  // Cases without a title expect no notice at all.
  if (title) expect(notice?.title).toMatch(title);
  else expect(notice).toBeNull();
});

it('returns the last known credits if reading them fails, or the type of the failure if none are known', () => {
  const failure = (status: number) => new ApiResponseError('Away.', status);
  const data = wallet(null);
  expect(getCreditsStatus({ data, error: failure(500) }, true)).toMatchObject({
    status: 'ready',
    summary: { stale: true },
    error: 'Away.',
  });
  // 501 means that the service doesn't support credits, while 500 is an ordinary failure.
  expect(getCreditsStatus({ error: failure(501) }, true).status).toBe('unavailable');
  expect(getCreditsStatus({ error: failure(500) }, true).status).toBe('error');
  // Credits that were already read are withheld once credits are disabled.
  expect(getCreditsStatus({ data, error: null }, false).summary).toBeNull();
});

it('accepts only URLs of the payment provider', () => {
  expect(isPaymentPage('https://pay.example.com/x', 'pay.example.com')).toBe(true);
  expect(isPaymentPage('http://pay.example.com/x', 'pay.example.com')).toBe(false);
  // The host must match completely; comparing only its beginning would accept this URL.
  expect(isPaymentPage('https://pay.example.com.evil.io/x', 'pay.example.com')).toBe(false);
  expect(isPaymentPage('https://pay.example.com/x', null)).toBe(false);
});
