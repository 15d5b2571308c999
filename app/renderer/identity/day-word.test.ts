/*
 * Checks that dayWord compares local calendar dates instead of subtracting 24 hours.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { dayWord } from './day-word';

afterEach(() => vi.unstubAllEnvs());

it('recognizes yesterday right after a change to daylight saving time', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  // Sunday had only 23 hours, so 24 hours before this it was Saturday, 23:30.
  const monday = Date.parse('2026-03-30T00:30+02:00');
  expect(dayWord(Date.parse('2026-03-29T12:00+02:00'), monday)).toBe('Yesterday');
  expect(dayWord(Date.parse('2026-03-28T23:45+01:00'), monday)).toBeNull();
  expect(dayWord(Date.parse('2026-03-30T00:10+02:00'), monday)).toBe('Today');
});
