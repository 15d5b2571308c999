import { startTransition, useEffect, useState } from 'react';
import { runWhenIdle } from './run-when-idle';

/** Returns false until the page is idle for the first time. Until then, lists render only their visible part. */
export function useIsInitialRenderingFinished(): boolean {
  const [isDue, setDue] = useState(false);
  useEffect(() => runWhenIdle(() => startTransition(() => setDue(true))), []);
  return isDue;
}
