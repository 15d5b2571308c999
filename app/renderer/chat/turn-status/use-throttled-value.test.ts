/*
 * Checks that the pause between two displayed values doesn't depend on the system clock.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useThrottledValue } from './use-throttled-value';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('useThrottledValue continues to update the value after the system clock is set back', () => {
  vi.useFakeTimers();
  const { result, rerender } = renderHook((value) => useThrottledValue(value, { everyMs: 1000 }), {
    initialProps: 'Reading',
  });
  const change = (value: string) => {
    rerender(value);
    act(() => void vi.advanceTimersByTime(1000));
    return result.current.shown;
  };
  expect(change('Writing')).toBe('Writing');
  // Sets the clock back by one hour. A pause measured with Date.now() would now last an hour
  // longer, and 'Writing' would still be shown below.
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(change('Testing')).toBe('Testing');
});
