/*
 * Renders the hook for two chats at the same time, since both read one shared store and each must
 * see only its own target.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { getSearchTarget, setSearchTarget, useSearchTarget } from './search-target';

it('if a search result is opened twice, its chat scrolls to it both times, and other chats don’t scroll', () => {
  const here = renderHook(() => useSearchTarget('c1'));
  const elsewhere = renderHook(() => useSearchTarget('c2'));
  act(() => setSearchTarget('c1', 'm1'));
  const first = here.result.current;
  act(() => setSearchTarget('c1', 'm1'));
  expect(here.result.current).toEqual({ ...first, revision: (first?.revision ?? 0) + 1 });
  expect(elsewhere.result.current).toBeNull();
  // A falsy message ID clears the store whichever chat is named, so the target of `c1` disappears
  // too.
  act(() => setSearchTarget('c2', ''));
  expect([here.result.current, getSearchTarget()]).toEqual([null, null]);
});
