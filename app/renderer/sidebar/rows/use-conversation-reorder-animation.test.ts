/*
 * Checks which vertical offsets `getRowMoves` returns when chats change places, with rows 44
 * pixels apart.
 */
import { expect, it } from 'vitest';
import { getRowMoves } from './use-conversation-reorder-animation';

const places = (tops: Record<string, number>) => new Map(Object.entries(tops));

it('the sidebar animates chats that move to another position, unless a new chat was added', () => {
  const before = places({ a: 0, b: 44, c: 88 });
  const moves = (after: Record<string, number>) =>
    Object.fromEntries(getRowMoves(before, places(after)));
  expect(moves({ b: 0, c: 44 })).toEqual({ b: 44, c: 44 });
  // An offset is the old top minus the new one: `c` goes from 88 to 0 and gets 88, while `a` gets
  // 0 - 44 = -44.
  expect(moves({ c: 0, a: 44, b: 88.2 })).toEqual({ c: 88, a: -44, b: -44.2 });
  expect(moves({ a: 0.3, b: 44, c: 88 })).toEqual({});
  expect(moves({ d: 0, a: 44, b: 88, c: 132 })).toEqual({});
  expect(getRowMoves(null, before).size).toBe(0);
});
