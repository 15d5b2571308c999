import { useCallback } from 'react';
import { useLatest } from './use-latest';

/** Returns a function with a stable identity that always calls the latest version of the callback. */
export function useLatestCallback<Arguments extends unknown[], Result>(
  callback: (...values: Arguments) => Result,
): (...values: Arguments) => Result {
  const latest = useLatest(callback);
  return useCallback((...values: Arguments) => latest()(...values), [latest]);
}
