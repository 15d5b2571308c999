import { useCallback } from 'react';
import { useLatest } from '../kit/use-latest';

/** One function for as long as the component is there; each call runs what was drawn last. */
export function useLatestCallback<Arguments extends unknown[], Result>(
  callback: (...values: Arguments) => Result,
): (...values: Arguments) => Result {
  const latest = useLatest(callback);
  return useCallback((...values: Arguments) => latest()(...values), [latest]);
}
