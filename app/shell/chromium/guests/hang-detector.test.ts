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
  const told = vi.fn();
  const silence = new HangDetector(() => isExcused, told);
  const never = new Promise(() => {});
  void silence.heed(never);
  await vi.advanceTimersByTimeAsync(HANG_TIMEOUT_MS);
  expect(told).not.toHaveBeenCalled();
  // Checks that the detector has stopped its timer until the next request.
  expect(vi.getTimerCount()).toBe(0);

  isExcused = false;
  let answer = () => {};
  const late = silence.heed(new Promise<void>((resolve) => (answer = resolve)));
  await vi.advanceTimersByTimeAsync(HANG_TIMEOUT_MS - 1);
  // Checks that the response to any request counts as a sign that the page is working.
  await silence.heed(Promise.resolve());
  await vi.advanceTimersByTimeAsync(HANG_TIMEOUT_MS - 1);
  expect(told).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(told).toHaveBeenLastCalledWith(true);
  answer();
  await late;
  expect(told).toHaveBeenLastCalledWith(false);
});
