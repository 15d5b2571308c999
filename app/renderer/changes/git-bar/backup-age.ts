const seconds = (from: number, to: number) => (to - from) / 1000;

/** "just now", "4 min ago", "2 hr ago", "3 d ago". */
export function formatBackupAge(time: number, now: number): string {
  const passed = Math.max(0, Math.round(seconds(time, now)));
  if (passed < 60) return 'just now';
  const minutes = Math.round(passed / 60);
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours} hr ago` : `${Math.round(hours / 24)} d ago`;
}

/** "in about 30 sec", "in about 2 min". */
export function formatRetryCountdown(time: number, now: number): string {
  const left = Math.max(1, Math.ceil(seconds(now, time)));
  return left < 60 ? `in about ${left} sec` : `in about ${Math.ceil(left / 60)} min`;
}
