import { useEffect, useState } from 'react';

const REFRESH_MS = 30_000;

/** Returns the current time. While `isUpdating` is true, updates it every 30 seconds. */
export function useCurrentTime(isUpdating: boolean): number {
  const [, redraw] = useState(0);
  useEffect(() => {
    if (!isUpdating) return;
    const timer = setInterval(() => redraw((count) => count + 1), REFRESH_MS);
    return () => clearInterval(timer);
  }, [isUpdating]);
  return Date.now();
}
