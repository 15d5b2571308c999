import { dayWord } from '../../identity/day-word';

const MINUTE_MS = 60_000;

// Each is many times dearer to make than to use, and a chat has many rows.
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });
const dayAndYear = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  year: 'numeric',
});
const whole = new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'medium' });

/** When a prompt was sent, as one would say it now. */
export function formatMessageTimestamp(time: number, now = Date.now()): string {
  if (now - time < MINUTE_MS) return 'Just now';
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  const date = dayWord(time, now) ?? (isThisYear ? day : dayAndYear).format(time);
  return `${date}, ${clock.format(time)}`;
}

export const formatWholeTimestamp = (time: number): string => whole.format(time);
