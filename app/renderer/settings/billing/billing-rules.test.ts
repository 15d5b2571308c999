/*
 * Checks the calculations and texts behind the billing section: typed amounts, top-ups, coupon
 * amounts, reset times, remaining percentages, provider names and plan features. The tests pass
 * plain values to functions and compare what comes back, so nothing is rendered or requested, and
 * they share no state that changes.
 */
import { expect, it } from 'vitest';
import { connectionMethodLabels, joinAlternatives } from './connection-methods';
import { formatCouponAmount } from './dollars';
import { getPlanFeatures } from './plan-features';
import { describeTopUp, getTopUpCheckoutArguments, parseCents } from './top-up';
import { remainingPercent, usageResetText } from './usage-texts';

it.each([
  ['25', 2500],
  ['25.5', 2550],
  ['1.15', 115],
  ['0.07', 7],
  ['10.', null],
  ['.5', null],
  ['1,000', null],
  ['1.005', null],
  ['-5', null],
  [' 5', null],
  ['', null],
])('converts the typed amount %j to %j cents', (amount, cents) => {
  expect(parseCents(amount)).toBe(cents);
});

it('describes a payment to the cent, and returns null for an invalid amount', () => {
  // The second argument is the fee in percent. 5% of 2550 cents is 127.5, which is rounded up to
  // 128, and the credits are what remains: 2550 - 128 = 2422.
  expect(describeTopUp('25.50', 5)).toBe(
    'Payment: $25.50 · Platform fee: $1.28 · Credits received: $24.22',
  );
  expect(describeTopUp('1000', 0)).toMatch(/fee: \$0\.00 · Credits received: \$1,000\.00$/);
  expect(describeTopUp('10.', 5)).toBeNull();
});

it('a purchase of credits is refused if its amount is outside the limits or the prices are unknown', () => {
  const terms = {
    minimum_top_up_cents: 500,
    maximum_top_up_cents: 50_000,
    top_up_pricing_version: 'v1',
  };
  // Both limits are inclusive: 500 and 50,000 cents are exactly the minimum and the maximum.
  expect(getTopUpCheckoutArguments('5', terms)).toEqual([500, 'v1']);
  expect(getTopUpCheckoutArguments('500.00', terms)).toEqual([50_000, 'v1']);
  // The first two amounts miss a limit by one cent. The third cannot be parsed, and gets the same
  // message.
  for (const amount of ['4.99', '500.01', '10.']) {
    expect(() => getTopUpCheckoutArguments(amount, terms)).toThrow(
      'Enter an amount between $5.00 and $500.00, with at most two decimal places.',
    );
  }
  // The amount is valid here, so the error comes from the missing pricing version alone.
  expect(() => getTopUpCheckoutArguments('5', { ...terms, top_up_pricing_version: null })).toThrow(
    'Refresh billing before paying.',
  );
});

// The last amount has more digits than a JavaScript number can hold exactly, so converting the
// text to a number would change it. Fractions of a cent are kept: 0.125 stays $0.125.
it.each([
  ['5', '$5.00'],
  ['1234.5', '$1,234.50'],
  ['0.125', '$0.125'],
  ['1e3', '$1,000.00'],
  ['1.5e-3', '$0.0015'],
  ['5E+1', '$50.00'],
  ['007.100', '$7.10'],
  ['12345678901234567890.12', '$12,345,678,901,234,567,890.12'],
])('formats the coupon amount %s as %s', (amount, text) => {
  expect(formatCouponAmount(amount)).toBe(text);
});

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;
// Minutes are left out once days are shown, and half a minute counts as a whole one. Without a
// reset time, the text depends on whether anything has been used.
it.each([
  [2 * DAY + 5 * MINUTE, 0, 'Resets in 2d'],
  [2 * DAY + 180 * MINUTE, 0, 'Resets in 2d 3 hr'],
  [90 * MINUTE, 0, 'Resets in 1 hr 30 min'],
  [0.5 * MINUTE, 0, 'Resets in 1 min'],
  [-1, 0, 'Refreshing now'],
  [Number.NaN, 0, 'Refreshing now'],
  [null, 3, 'Updates as active requests finish'],
  [null, 0, 'No usage to reset'],
])(
  'a usage limit that resets in %j ms and is %j percent used is described as “%s”',
  (left, used, text) => {
    const now = Date.parse('2027-01-01T00:00:00Z');
    const time = left === null ? null : new Date(now + left);
    // NaN stands for a reset time that is not a date. It has to be checked first, because
    // toISOString throws for an invalid date.
    const resetAt = time && (Number.isNaN(left) ? 'soon' : time.toISOString());
    expect(usageResetText(resetAt, used, now)).toBe(text);
  },
);

it('rounds the remaining percentage of an allowance down, and keeps it between 0 and 100', () => {
  // 100.4 used would leave -0.4, which becomes 0. -3 would leave 103, which becomes 100. 33.6
  // leaves 66.4, which becomes 66.
  expect([100.4, -3, 33.6, 0].map(remainingPercent)).toEqual([0, 100, 66, 100]);
});

it('the list of ways to connect an AI provider omits connection methods that the application doesn’t know', () => {
  const labels = (...available_connection_methods: string[]) =>
    joinAlternatives(connectionMethodLabels({ available_connection_methods }));
  // "smoke" has no label and is dropped. Three labels remain, which is the smallest number that is
  // joined with commas.
  expect(labels('chatgpt', 'smoke', 'openrouter', 'api_key')).toBe(
    'ChatGPT, OpenRouter, or an API key',
  );
  expect(labels('openrouter', 'api_key')).toBe('OpenRouter or an API key');
  expect(labels()).toBe('');
});

it('lists the same features for each plan, and whether they are included', () => {
  const lines = (plan: object, isActive = true) =>
    getPlanFeatures({ key: 'p', name: 'P', ...plan }, isActive).map(
      ({ included, paused, detail }) => `${paused ? 'paused' : included}: ${detail}`,
    );
  expect(lines({})).toEqual([
    'false: Not included',
    'false: Not included',
    'false: Not included',
    'false: 0 published sites',
    'false: Not available',
  ]);
  const pro = {
    included_usage: true,
    is_current: true,
    monthly_credit_cents: 123_450,
    features: { deployed_sites: null, cloud_agents: true },
    top_up_enabled: true,
  };
  // The second argument says that included usage is not active, so the first feature is paused
  // even though this is the current plan.
  expect(lines(pro, false)).toEqual([
    'paused: Paused while you have credits',
    'true: $1,234.50 included each month',
    'true: Included',
    'true: Unlimited published sites',
    'true: Available',
  ]);
  // A site limit of null means unlimited, a missing one counts as 0, and 1 takes the singular.
  expect(lines({ ...pro, features: { deployed_sites: 1 } })).toEqual(
    expect.arrayContaining(['true: Available', 'true: 1 published site']),
  );
});
