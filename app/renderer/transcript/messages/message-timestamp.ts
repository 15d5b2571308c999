const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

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
  const date = new Date(time);
  const isOn = (other: number) => date.toDateString() === new Date(other).toDateString();
  if (isOn(now)) return `Today, ${clock.format(date)}`;
  if (isOn(now - DAY_MS)) return `Yesterday, ${clock.format(date)}`;
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return `${(isThisYear ? day : dayAndYear).format(date)}, ${clock.format(date)}`;
}

export const formatWholeTimestamp = (time: number): string => whole.format(time);
