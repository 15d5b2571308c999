import { startTransition, useEffect, useState } from 'react';
import { whenIdle } from './idle-moments';

/**
 * Returns false until the page is idle for the first time. Lists first render only their visible part, and the rest
 * then.
 */
export function useRestDue(): boolean {
  const [isDue, setDue] = useState(false);
  useEffect(() => whenIdle(() => startTransition(() => setDue(true))), []);
  return isDue;
}
