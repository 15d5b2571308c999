/*
 * Checks that getRelativeDayName goes by local dates when a day has only 23 hours.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { getRelativeDayName } from './relative-day-name';

afterEach(() => vi.unstubAllEnvs());

it('recognizes yesterday right after a change to daylight saving time', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  const monday = Date.parse('2026-03-30T00:30+02:00');
  expect(getRelativeDayName(Date.parse('2026-03-29T12:00+02:00'), monday)).toBe('Yesterday');
  // This is just 23 hours and 45 minutes before `monday`, but two dates earlier.
  expect(getRelativeDayName(Date.parse('2026-03-28T23:45+01:00'), monday)).toBeNull();
  expect(getRelativeDayName(Date.parse('2026-03-30T00:10+02:00'), monday)).toBe('Today');
});
