const dollars = (maximumFractionDigits: number) =>
  new Intl.NumberFormat('en-US', {
    style: 'currency',
    currency: 'USD',
    minimumFractionDigits: 2,
    maximumFractionDigits,
  });

const credits = dollars(4);
const prices = dollars(2);

/** Credits are spent in parts of a cent. */
export const formatCredits = (usd: number): string => credits.format(usd);

export const formatPrice = (cents: number): string => prices.format(cents / 100);

const DECIMAL = /^(\d*)\.?(\d*)(?:e([+-]?\d{1,3}))?$/i;

/** Shifts the digits of a decimal text, so that none of them is lost. */
export function formatCouponAmount(amount: string): string {
  const [, whole = '', fraction = '', exponent = '0'] = DECIMAL.exec(amount.trim()) ?? [];
  const point = whole.length + Number(exponent);
  const digits = '0'.repeat(Math.max(0, -point)) + whole + fraction;
  const place = Math.max(0, point);
  const integer =
    digits
      .slice(0, place)
      .padEnd(place, '0')
      .replace(/^0+(?=\d)/, '') || '0';
  const rest = digits.slice(place).replace(/0+$/, '').padEnd(2, '0');
  return `$${integer.replace(/\B(?=(\d{3})+$)/g, ',')}.${rest}`;
}
