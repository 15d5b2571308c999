/*
 * Checks the two calculations behind dragging a tab: which slot is nearest, and how the order
 * changes.
 */
import { expect, it } from 'vitest';
import { findIndexOfNearestPosition, moveItem } from './tab-order';

// 50 is equally far from 0 and 100, and the lower index wins.
it.each([
  [-50, 0],
  [50, 0],
  [51, 1],
  [900, 2],
])(
  'a tab that is dropped at position %i moves to the nearest slot (index %i)',
  (position, slot) => {
    expect(findIndexOfNearestPosition([0, 100, 250], position)).toBe(slot);
  },
);

it('moving an item in a list keeps the order of the others', () => {
  expect(moveItem(['a', 'b', 'c', 'd'], 0, 2)).toEqual(['b', 'c', 'a', 'd']);
  expect(moveItem(['a', 'b', 'c', 'd'], 3, 0)).toEqual(['d', 'a', 'b', 'c']);
});
