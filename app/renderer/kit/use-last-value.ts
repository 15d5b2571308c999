import { useState } from 'react';

/**
 * Returns the current value. If there is none, returns the last one, so that a dialog keeps its content during its
 * closing animation.
 */
export function useLastNonNullValue<Shown>(current: Shown | null | undefined): Shown | null {
  const [lastValue, setLastValue] = useState<Shown | null>(null);
  if (current === null || current === undefined || current === lastValue) return lastValue;
  setLastValue(current);
  return current;
}
