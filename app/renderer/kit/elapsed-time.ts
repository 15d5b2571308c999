import { useEffect, useState } from 'react';

/** "1h 2m 3s", "2m 5s", "45s". */
export function formatElapsed(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  const parts = [`${seconds % 60}s`];
  if (hours > 0 || minutes > 0) parts.unshift(`${minutes}m`);
  if (hours > 0) parts.unshift(`${hours}h`);
  return parts.join(' ');
}

/** The time since a start, counted every second; no text without a start or below the minimum. */
export function useElapsedTime(startedAt: number | null | undefined, minimumMs = 0): string {
  const [elapsed, setElapsed] = useState(() =>
    startedAt ? Math.max(0, Date.now() - startedAt) : 0,
  );

  useEffect(() => {
    if (!startedAt) return;
    const count = () => setElapsed(Date.now() - startedAt);
    count();
    const timer = window.setInterval(count, 1000);
    return () => window.clearInterval(timer);
  }, [startedAt]);

  return startedAt && elapsed >= minimumMs ? formatElapsed(elapsed) : '';
}
