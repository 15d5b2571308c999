/*
 * Tests the copy hook with fake timers and a stubbed clipboard, first for the duration of the
 * confirmation, then for a refused copy.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useCopyToClipboard } from './use-copy-to-clipboard';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('a copy button shows a confirmation only if the text was copied', async () => {
  vi.useFakeTimers();
  const writeText = vi.fn(async () => {});
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  const { result } = renderHook(() => useCopyToClipboard());
  const copy = () => act(() => result.current.copy('text'));
  const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms));

  expect(await copy()).toBe(true);
  wait(1000);
  await copy();
  // The second copy restarts the delay of 1600 ms. The first timer would have ended the
  // confirmation 600 ms after it.
  wait(1599);
  expect(result.current.copied).toBe(true);
  wait(1);
  expect(result.current.copied).toBe(false);

  await copy();
  // The confirmation of the previous copy is still showing here, so the failure must remove it.
  writeText.mockRejectedValue(new Error('refused'));
  expect(await copy()).toBe(false);
  expect(result.current.copied).toBe(false);
});
