import { useEffect, useState } from 'react';

/** Formats a duration, such as "1h 2m 3s", "2m 5s" or "45s". */
export function formatElapsed(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  const parts = [`${seconds % 60}s`];
  if (hours > 0 || minutes > 0) parts.unshift(`${minutes}m`);
  if (hours > 0) parts.unshift(`${hours}h`);
  return parts.join(' ');
}

/**
 * Returns the milliseconds from start to end. If there is no end, returns the time since the start, updated every
 * second unless paused.
 */
export function useElapsedMilliseconds(
  startedAt: number | null | undefined,
  endedAt?: number | null,
  isPaused = false,
): number | null {
  const [now, setNow] = useState(Date.now);
  const isCounting = Boolean(startedAt) && !endedAt && !isPaused;
  useEffect(() => {
    if (!isCounting) return;
    const count = () => setNow(Date.now());
    count();
    const timer = window.setInterval(count, 1000);
    return () => window.clearInterval(timer);
  }, [isCounting]);
  return startedAt ? Math.max(0, (endedAt || now) - startedAt) : null;
}

/** Returns the formatted time since `startedAt`, or an empty string if less than `minimumMs` have passed. */
export function useElapsedTime(
  startedAt: number | null | undefined,
  minimumMs = 0,
  isPaused = false,
): string {
  const elapsed = useElapsedMilliseconds(startedAt, null, isPaused);
  return elapsed !== null && elapsed >= minimumMs ? formatElapsed(elapsed) : '';
}
