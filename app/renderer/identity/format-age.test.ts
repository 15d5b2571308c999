/*
 * Checks the limits between units, and times that are invalid, in the future or without a zone.
 */
import { expect, it } from 'vitest';
import { formatAgeShort } from './format-age';

const now = Date.parse('2026-03-31T12:00:00Z');

// A year of 365 days gives "12mo", because a month counts as 30 days.
it.each([
  ['2026-03-31T11:59:01Z', 'now'],
  ['2026-03-31T13:00:00Z', 'now'],
  ['2026-03-31T11:00:00', '1h'],
  ['2026-03-31T13:55:00+02:00', '5m'],
  ['2026-03-30T12:01:00Z', '23h'],
  ['2026-03-02T12:00:00Z', '29d'],
  ['2026-03-01T12:00:00Z', '1mo'],
  ['2025-03-31T12:00:00Z', '12mo'],
  ['yesterday', ''],
  [null, ''],
])('formats the age of %j as %j', (time, age) => {
  expect(formatAgeShort(time, now)).toBe(age);
});
