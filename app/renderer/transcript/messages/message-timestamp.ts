import { getRelativeDayName } from '../../identity/relative-day-name';

const MINUTE_MS = 60_000;

// Created only once, because creating a formatter is slow and a chat has many rows.
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' });
const dayAndYear = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  year: 'numeric',
});
const whole = new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'medium' });

/** Formats when a prompt was sent, relative to the current day. */
export function formatMessageTimestamp(time: number, now = Date.now()): string {
  if (now - time < MINUTE_MS) return 'Just now';
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  const date = getRelativeDayName(time, now) ?? (isThisYear ? day : dayAndYear).format(time);
  return `${date}, ${clock.format(time)}`;
}

export const formatFullTimestamp = (time: number): string => whole.format(time);
