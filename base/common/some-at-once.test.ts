/*
 * Uses delays of different lengths so that items finish out of order, and counts how many run at
 * the same time.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { someAtOnce } from './some-at-once';

it('answers in order with only so many under way, and begins no more after a failure', async () => {
  let underWay = 0;
  let most = 0;
  const results = await someAtOnce(3, [30, 10, 20, 0, 5], async (milliseconds) => {
    most = Math.max(most, ++underWay);
    await delay(milliseconds);
    underWay -= 1;
    return milliseconds;
  });
  expect(results).toEqual([30, 10, 20, 0, 5]);
  expect(most).toBe(3);

  const begun: number[] = [];
  const failing = someAtOnce(2, [1, 2, 3, 4, 5], async (item) => {
    begun.push(item);
    // Item 2 fails while item 1 is still waiting, so the other worker comes back for its next item
    // after the failure.
    await delay(item === 2 ? 0 : 20);
    if (item === 2) throw new Error('Full disk');
  });
  await expect(failing).rejects.toThrow('Full disk');
  // The rejection arrives before item 1 has finished. Without this wait, an item begun after that
  // would go unnoticed.
  await delay(60);
  expect(begun).toEqual([1, 2]);
});
