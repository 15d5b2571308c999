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

const DECIMAL = /^(?<whole>\d*)\.?(?<fraction>\d*)(?:e(?<exponent>[+-]?\d{1,3}))?$/i;

/** Formats a decimal number that is given as text. Doesn't convert it to a JavaScript number, which could round it. */
export function formatCouponAmount(amount: string): string {
  const decimal = DECIMAL.exec(amount.trim());
  const { whole = '', fraction = '', exponent = '0' } = decimal?.groups ?? {};
  // The exponent moves the decimal point: "1.5e3" is 1500.
  const pointPosition = whole.length + Number(exponent);
  const leadingZeros = '0'.repeat(Math.max(0, -pointPosition));
  const digits = leadingZeros + whole + fraction;

  const integerLength = Math.max(0, pointPosition);
  const integerDigits = digits.slice(0, integerLength).padEnd(integerLength, '0');
  const integer = integerDigits.replace(/^0+(?=\d)/, '') || '0';
  const groupedInteger = integer.replace(/\B(?=(\d{3})+$)/g, ',');
  const decimals = digits.slice(integerLength).replace(/0+$/, '').padEnd(2, '0');
  return `$${groupedInteger}.${decimals}`;
}
