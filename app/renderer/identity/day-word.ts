/** Null for any other day. The day on which the clocks change is shorter or longer than others. */
export function dayWord(time: number, now: number): 'Today' | 'Yesterday' | null {
  const day = new Date(time).toDateString();
  const today = new Date(now);
  if (day === today.toDateString()) return 'Today';
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  return day === yesterday.toDateString() ? 'Yesterday' : null;
}
