import { parseServiceTimestamp } from './format-age';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

const words = new Intl.RelativeTimeFormat(undefined, { numeric: 'auto' });

/** Returns a text such as "2 hours ago", or an empty text if the time is invalid. */
export function formatRelativeTime(time: string | null | undefined, now = Date.now()): string {
  const since = parseServiceTimestamp(time);
  if (since === null) return '';
  const elapsed = now - since;
  if (elapsed < MINUTE_MS) return 'Just now';
  if (elapsed < HOUR_MS) return words.format(-Math.floor(elapsed / MINUTE_MS), 'minute');
  if (elapsed < DAY_MS) return words.format(-Math.floor(elapsed / HOUR_MS), 'hour');
  return words.format(-Math.floor(elapsed / DAY_MS), 'day');
}
