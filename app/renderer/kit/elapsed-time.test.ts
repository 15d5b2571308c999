/*
 * Checks how durations are formatted and how the hook counts. Negative durations become "0s", and
 * fractions of a second are cut off, so 999 ms is still "0s".
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { formatElapsed, useElapsedTime } from './elapsed-time';

afterEach(() => vi.useRealTimers());

it.each([
  [-5, '0s'],
  [999, '0s'],
  [61_000, '1m 1s'],
  [3_600_000, '1h 0m 0s'],
  [3_723_000, '1h 2m 3s'],
])('a duration of %i ms is shown as %s', (milliseconds, text) => {
  expect(formatElapsed(milliseconds)).toBe(text);
});

it('the elapsed time appears after the minimum time, and is then updated every second', () => {
  // The fake clock starts at the same moment as `start`, so the elapsed time begins at 0.
  vi.useFakeTimers({ now: 50_000 });
  const { result, rerender } = renderHook(({ start }) => useElapsedTime(start, 1000), {
    initialProps: { start: 50_000 as number | undefined },
  });
  expect(result.current).toBe('');
  act(() => vi.advanceTimersByTime(1000));
  expect(result.current).toBe('1s');
  act(() => vi.advanceTimersByTime(2000));
  expect(result.current).toBe('3s');
  rerender({ start: undefined });
  expect(result.current).toBe('');
  // Without a start time, the interval must be gone too.
  expect(vi.getTimerCount()).toBe(0);
});
