/*
 * Covers whether a told or a read value counts, and how notifications are combined.
 */
import { expect, it, vi } from 'vitest';
import { LiveRecords } from './live-records';

it('lets the newer word hold, whichever arrives last, and draws a flood once', () => {
  vi.useFakeTimers();
  const live = new LiveRecords<{ title: string }>();
  const drawn = vi.fn();
  live.subscribe(drawn);
  const before = live.now();
  for (const title of ['One', 'Two']) live.tell('a', 'title', title);
  // The clock counts calls: `before` is 1, the titles are told at 2 and 3, and `after` is 4.
  const after = live.now();
  expect(live.latest('a', 'title', 'Old', before)).toBe('Two');
  expect(live.latest('a', 'title', 'Read since', after)).toBe('Read since');
  expect(live.latest('b', 'title', 'Untold', before)).toBe('Untold');
  vi.runAllTimers();
  expect(drawn).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
