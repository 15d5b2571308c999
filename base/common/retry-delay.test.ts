/*
 * Checks the growth of the delays by adding up 40 of them as if each attempt failed at once, and
 * the jitter with fixed numbers instead of random ones.
 */
import { expect, it } from 'vitest';
import { getRetryDelayMs, jitteredRetryDelayMs } from './retry-delay';

it('getRetryDelayMs returns short delays for the first two minutes of failures, and longer ones after that', () => {
  const delays = Array.from({ length: 40 }, (_, place) => getRetryDelayMs(place + 1));
  let passed = 0;
  const inTwoMinutes = delays.filter((delay) => {
    passed += delay;
    // `passed` already includes this delay, so the difference is when the wait begins: 117,000 ms
    // for failure 26, which counts, and 122,000 ms for failure 27, which doesn't.
    return passed - delay < 120_000;
  });
  expect(Math.max(...inTwoMinutes)).toBeLessThan(15_000);
  expect(delays.slice(0, 5)).toEqual([1000, 2000, 4000, 5000, 5000]);
  expect(delays.slice(-2)).toEqual([60_000, 60_000]);
});

it.each([
  [0, 4000],
  [0.5, 4500],
  [1, 5000],
  [7, 5000],
  [Number.NaN, 4000],
])(
  'for the random number %d, jitteredRetryDelayMs returns a delay of %d ms instead of 5000 ms',
  (drawn, expected) => {
    expect(jitteredRetryDelayMs(5000, () => drawn)).toBe(expected);
  },
);
