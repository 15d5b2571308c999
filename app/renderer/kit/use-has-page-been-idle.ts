import { startTransition, useEffect, useState } from 'react';
import { runWhenIdle } from './run-when-idle';

/**
 * Returns false until the page is idle for the first time. Lists first render only their visible part, and the rest
 * then.
 */
export function useHasPageBeenIdle(): boolean {
  const [isDue, setDue] = useState(false);
  useEffect(() => runWhenIdle(() => startTransition(() => setDue(true))), []);
  return isDue;
}
