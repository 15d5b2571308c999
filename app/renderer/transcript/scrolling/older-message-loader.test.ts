/*
 * Checks when `OlderMessageLoader` calls `load`, using fake timers because its attempts are spaced
 * by `Date.now()` and `setTimeout`. The metrics callback reads `scrollHeight` at each call, so a
 * test can switch from a short transcript (300 in a view of 500) to a long one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { OlderMessageLoader } from './older-message-loader';

const load = vi.fn();
let scrollHeight: number;
let older: OlderMessageLoader;
const page = (key: string, canLoad = true) => ({ key, canLoad, load });

beforeEach(() => {
  vi.useFakeTimers();
  load.mockClear();
  scrollHeight = 300;
  older = new OlderMessageLoader(() => ({ scrollTop: 0, scrollHeight, clientHeight: 500 }));
});
afterEach(() => {
  older.dispose();
  vi.useRealTimers();
});

it('loads older messages if the transcript is too short to scroll, but stops after three attempts without a result', () => {
  older.show(page('a'));
  // Falls within the delay after the first attempt, so it only sets the timer again.
  older.fill();
  expect(load).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(5000);
  expect(load).toHaveBeenCalledTimes(2);
  vi.advanceTimersByTime(60_000);
  expect(load).toHaveBeenCalledTimes(3);
  older.retry();
  expect(load).toHaveBeenCalledTimes(4);
  // Another key resets the attempts and the delay, so this loads at once.
  older.show(page('b'));
  expect(load).toHaveBeenCalledTimes(5);
});

it('loads older messages when the user scrolls near the top, but only one request at a time', () => {
  scrollHeight = 3000;
  older.show(page('a'));
  expect(load).not.toHaveBeenCalled();
  older.loadNearTop();
  older.show(page('a', false));
  older.loadNearTop();
  vi.advanceTimersByTime(60_000);
  expect(load).toHaveBeenCalledTimes(1);
});
