const createDollarFormat = (maximumFractionDigits: number) =>
  new Intl.NumberFormat('en-US', {
    style: 'currency',
    currency: 'USD',
    minimumFractionDigits: 2,
    maximumFractionDigits,
  });

const credits = createDollarFormat(4);
const prices = createDollarFormat(2);

/** Formats an amount of credits, which can include fractions of a cent. */
export const formatCredits = (usd: number): string => credits.format(usd);

export const formatPrice = (cents: number): string => prices.format(cents / 100);

const DECIMAL = /^(\d*)\.?(\d*)(?:e([+-]?\d{1,3}))?$/i;

/** Formats a decimal number that is given as text. Doesn't convert it to a JavaScript number, which could round it. */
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
