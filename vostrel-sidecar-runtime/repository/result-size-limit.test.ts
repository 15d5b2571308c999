/*
 * Pins both functions to the exact byte where the JSON exceeds the budget, so `BUDGET` must match
 * the module's own constant.
 */
import { expect, it } from 'vitest';
import { boundedItems, boundedPatch } from './result-size-limit';

const BUDGET = 770_048;

it('boundedItems returns only as many values as fit into the size limit', () => {
  const half = 'x'.repeat(BUDGET / 2);
  expect(boundedItems([])).toEqual({ items: [], truncated: false });
  // The running totals are 2, 385,029 and 770,056 bytes, so the second `half` is dropped, and the
  // small 2 behind it too.
  expect(boundedItems([1, half, half, 2])).toEqual({ items: [1, half], truncated: true });
  expect(boundedItems([1], BUDGET)).toEqual({ items: [], truncated: true });
});

it('boundedPatch shortens a long text without splitting a character', () => {
  const whole = 'x'.repeat(BUDGET - 2);
  expect(boundedPatch(whole)).toEqual({ patch: whole, truncated: false });
  expect(boundedPatch(`${whole}x`)).toEqual({ patch: whole, truncated: true });
  // Each quote is escaped to two bytes: 2 × 385,023 + 2 = 770,048.
  expect(boundedPatch('"'.repeat(BUDGET)).patch).toHaveLength(BUDGET / 2 - 1);
  const { patch } = boundedPatch('🙂'.repeat(BUDGET / 4));
  expect(Buffer.from(patch).toString()).toBe(patch);
  expect(patch).toHaveLength((BUDGET / 4 - 1) * 2);
});
