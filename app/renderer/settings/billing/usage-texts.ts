/**
 * Turns usage figures into the texts and values of the meters. Percentages are kept between 0 and
 * 100, and reset times become a rough countdown.
 */
const MINUTE_MS = 60_000;
const HOUR = 60;
const DAY = 24 * HOUR;

/** Returns the remaining percentage, rounded down. */
export const remainingPercent = (usedPercent: number): number =>
  Math.min(100, Math.max(0, Math.floor(100 - usedPercent)));

/** Describes when an allowance is reset. */
export function usageResetText(
  resetAt: string | null | undefined,
  usedPercent: number,
  now = Date.now(),
): string {
  if (!resetAt) {
    return usedPercent > 0 ? 'Updates as active requests finish' : 'No usage to reset';
  }
  const remainingMs = Date.parse(resetAt) - now;
  const isInFuture = remainingMs > 0;
  // Also reached if the date can't be parsed, since a comparison with NaN is false.
  if (!isInFuture) return 'Refreshing now';
  // Rounding up gives at least 1 minute, so the list of parts is never empty. For 1530 minutes the
  // text is "Resets in 1d 1 hr": minutes are dropped once there are full days.
  const minutes = Math.ceil(remainingMs / MINUTE_MS);
  const days = Math.floor(minutes / DAY);
  const hours = Math.floor((minutes % DAY) / HOUR);
  const remainingMinutes = minutes % HOUR;
  const parts = [
    days > 0 && `${days}d`,
    hours > 0 && `${hours} hr`,
    days === 0 && remainingMinutes > 0 && `${remainingMinutes} min`,
  ];
  return `Resets in ${parts.filter(Boolean).join(' ')}`;
}
