import { startTransition, useEffect, useState } from 'react';
import { whenIdle } from './idle-moments';

/** Whoever opens a page waits only for what is in sight: true once there is time for the rest. */
export function useRestDue(): boolean {
  const [isDue, setDue] = useState(false);
  useEffect(() => whenIdle(() => startTransition(() => setDue(true))), []);
  return isDue;
}
