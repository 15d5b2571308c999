/*
 * Does the arithmetic for buying credits: it parses the typed amount, previews the fee and checks
 * the limits before checkout. Amounts are handled in whole cents and become dollars only for
 * display, and the preview and the checkout share `parseCents`, so they read the text in the same
 * way.
 */
import type { BillingSummary } from '../../account/billing/billing-api';
import { formatCredits } from './dollars';

const AMOUNT = /^(?<dollars>\d+)(?:\.(?<cents>\d{1,2}))?$/;

/** Converts an amount typed in dollars to cents. Returns null if it isn't a valid amount. */
export function parseCents(amount: string): number | null {
  // Padding makes "4.5" 450 cents rather than 405. Text such as "", "25." or "1,000" doesn't match
  // and gives null.
  const { dollars, cents = '' } = AMOUNT.exec(amount)?.groups ?? {};
  return dollars === undefined ? null : Number(dollars) * 100 + Number(cents.padEnd(2, '0'));
}

/**
 * Describes a payment: the amount, the fee, and the credits that the user receives. Returns null if the amount is
 * invalid.
 */
export function describeTopUp(amount: string, feePercent: number): string | null {
  const payment = parseCents(amount);
  if (payment === null) return null;
  // Rounds the fee to the nearest cent, with halves rounded up: 5% of 2550 cents is 127.5, so the
  // fee is 128 and 2422 cents remain as credits.
  const fee = Math.floor((payment * feePercent + 50) / 100);
  const [formattedPayment, formattedFee, formattedCredits] = [payment, fee, payment - fee].map(
    (cents) => formatCredits(cents / 100),
  );
  return `Payment: ${formattedPayment} · Platform fee: ${formattedFee} · Credits received: ${formattedCredits}`;
}

type TopUpTerms = Pick<
  BillingSummary,
  'minimum_top_up_cents' | 'maximum_top_up_cents' | 'top_up_pricing_version'
>;

export function formatTopUpLimits({
  minimum_top_up_cents = 0,
  maximum_top_up_cents = 0,
}: TopUpTerms) {
  return {
    minimum: formatCredits(minimum_top_up_cents / 100),
    maximum: formatCredits(maximum_top_up_cents / 100),
  };
}

export function getTopUpCheckoutArguments(
  amount: string,
  terms: TopUpTerms,
): [cents: number, pricingVersion: string] {
  const { minimum_top_up_cents = 0, maximum_top_up_cents = 0, top_up_pricing_version } = terms;
  const cents = parseCents(amount);
  // Both limits are themselves allowed. If they are missing, they count as 0, so any positive
  // amount is rejected.
  if (cents === null || cents < minimum_top_up_cents || cents > maximum_top_up_cents) {
    const { minimum, maximum } = formatTopUpLimits(terms);
    throw new Error(
      `Enter an amount between ${minimum} and ${maximum}, with at most two decimal places.`,
    );
  }
  if (!top_up_pricing_version) throw new Error('Refresh billing before paying.');
  return [cents, top_up_pricing_version];
}
