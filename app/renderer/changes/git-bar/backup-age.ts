const secondsBetween = (from: number, to: number) => (to - from) / 1000;

/** Formats the time since a backup, such as "just now", "4 min ago", "2 hr ago" or "3 d ago". */
export function formatBackupAge(backedUpAt: number, now: number): string {
  const passed = Math.max(0, Math.round(secondsBetween(backedUpAt, now)));
  if (passed < 60) return 'just now';
  const minutes = Math.round(passed / 60);
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours} hr ago` : `${Math.round(hours / 24)} d ago`;
}

/** Formats the time until the next retry, such as "in about 30 sec" or "in about 2 min". */
export function formatRetryCountdown(retryAt: number, now: number): string {
  const secondsLeft = Math.max(1, Math.ceil(secondsBetween(now, retryAt)));
  return secondsLeft < 60
    ? `in about ${secondsLeft} sec`
    : `in about ${Math.ceil(secondsLeft / 60)} min`;
}
