/**
 * Returns "Today" or "Yesterday" if the time is on one of these days, and null otherwise. Compares dates, because a day
 * doesn't always have 24 hours.
 */
export function getRelativeDayName(time: number, now: number): 'Today' | 'Yesterday' | null {
  const day = new Date(time).toDateString();
  const today = new Date(now);
  if (day === today.toDateString()) return 'Today';
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  return day === yesterday.toDateString() ? 'Yesterday' : null;
}
