import type { BillingSummary } from '../../account/billing/billing-api';
import { formatCredits } from './dollars';

const AMOUNT = /^(\d+)(?:\.(\d{1,2}))?$/;

/** The typed dollars in cents; null for what is no amount. */
export function centsOf(amount: string): number | null {
  const [, dollars, cents = ''] = AMOUNT.exec(amount) ?? [];
  return dollars === undefined ? null : Number(dollars) * 100 + Number(cents.padEnd(2, '0'));
}

/** What a payment is made of. */
export function topUpQuote(amount: string, feePercent: number): string | null {
  const payment = centsOf(amount);
  if (payment === null) return null;
  const fee = Math.floor((payment * feePercent + 50) / 100);
  const [paid, kept, received] = [payment, fee, payment - fee].map((cents) =>
    formatCredits(cents / 100),
  );
  return `Payment: ${paid} · Platform fee: ${kept} · Credits received: ${received}`;
}

type TopUpTerms = Pick<
  BillingSummary,
  'minimum_top_up_cents' | 'maximum_top_up_cents' | 'top_up_pricing_version'
>;

export function topUpBounds({ minimum_top_up_cents = 0, maximum_top_up_cents = 0 }: TopUpTerms) {
  return {
    minimum: formatCredits(minimum_top_up_cents / 100),
    maximum: formatCredits(maximum_top_up_cents / 100),
  };
}

/** What the checkout is asked for; throws what the user has to change first. */
export function topUpOf(amount: string, terms: TopUpTerms): [cents: number, version: string] {
  const { minimum_top_up_cents = 0, maximum_top_up_cents = 0, top_up_pricing_version } = terms;
  const cents = centsOf(amount);
  if (cents === null || cents < minimum_top_up_cents || cents > maximum_top_up_cents) {
    const { minimum, maximum } = topUpBounds(terms);
    throw new Error(
      `Enter an amount between ${minimum} and ${maximum}, with at most two decimal places.`,
    );
  }
  if (!top_up_pricing_version) throw new Error('Refresh billing before paying.');
  return [cents, top_up_pricing_version];
}
