import { useEffect, useState } from 'react';

const REFRESH_MS = 30_000;

/** The time as of the last drawing, which comes at least twice a minute while ages are shown. */
export function useCurrentTime(isShown: boolean): number {
  const [, redraw] = useState(0);
  useEffect(() => {
    if (!isShown) return;
    const timer = setInterval(() => redraw((count) => count + 1), REFRESH_MS);
    return () => clearInterval(timer);
  }, [isShown]);
  return Date.now();
}
