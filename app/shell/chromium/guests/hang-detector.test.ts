/*
 * Drives one HangDetector through a single sequence on fake timers: a silence that is excused, a
 * deadline postponed by another answer, a report, and a recovery.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { HANG_TIMEOUT_MS, HangDetector } from './hang-detector';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it("a page is reported as stuck if it doesn't respond in time, and as working again once it responds", async () => {
  let isExcused = true;
  const onChange = vi.fn();
  const detector = new HangDetector(() => isExcused, onChange);
  const never = new Promise(() => {});
  void detector.heed(never);
  await vi.advanceTimersByTimeAsync(HANG_TIMEOUT_MS);
  expect(onChange).not.toHaveBeenCalled();
  expect(vi.getTimerCount()).toBe(0);

  isExcused = false;
  let answer = () => {};
  const late = detector.heed(new Promise<void>((resolve) => (answer = resolve)));
  await vi.advanceTimersByTimeAsync(HANG_TIMEOUT_MS - 1);
  // This answer restarts the timer for the requests still open. From here 9,999 ms pass without a
  // report, and one more millisecond reaches the limit of 10,000.
  await detector.heed(Promise.resolve());
  await vi.advanceTimersByTimeAsync(HANG_TIMEOUT_MS - 1);
  expect(onChange).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(onChange).toHaveBeenLastCalledWith(true);
  answer();
  await late;
  expect(onChange).toHaveBeenLastCalledWith(false);
});
