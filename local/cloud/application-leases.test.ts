/*
 * Checks with fake timers that the shutdown delay runs only while no application holds a lease,
 * and starts anew when the last one is released.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createRunningApplicationTracker } from './application-leases';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it('the cloud service stops one minute after the last running application has closed', () => {
  const onDeserted = vi.fn();
  const leases = createRunningApplicationTracker(onDeserted);
  vi.advanceTimersByTime(59_000);
  const [first, second] = [leases.take(), leases.take()];
  vi.advanceTimersByTime(3_600_000);
  first();
  // Releasing the same lease twice must count once. Otherwise, the count would reach zero here
  // although the second application is still running.
  first();
  vi.advanceTimersByTime(3_600_000);
  expect(onDeserted).not.toHaveBeenCalled();
  second();
  vi.advanceTimersByTime(59_000);
  expect(onDeserted).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1_000);
  expect(onDeserted).toHaveBeenCalledOnce();
});
