/*
 * Checks which row a key leads to: arrows wrap at both ends, a letter cycles through matching
 * labels, Enter gives null.
 */
import { expect, it } from 'vitest';
import { findRowToFocus } from './windowed-rows';

it.each([
  ['ArrowDown', 2, 0],
  ['ArrowUp', 0, 2],
  ['End', 0, 2],
  ['o', 0, 1],
  ['o', 1, 0],
  ['x', 0, null],
  ['Enter', 0, null],
])('moves the focus with the key %s from row %s to row %s', (key, from, to) => {
  const rows = [{ label: 'Opus' }, { label: 'open' }, { label: 'GPT' }];
  expect(findRowToFocus(key, from, rows)).toBe(to);
});
