import { useState } from 'react';

/**
 * Returns the current value, or the last one while there is none. Lets a dialog keep its content during its closing
 * animation.
 */
export function useLastValue<Shown>(current: Shown | null | undefined): Shown | null {
  const [last, setLast] = useState<Shown | null>(null);
  if (current === null || current === undefined || current === last) return last;
  setLast(current);
  return current;
}
