/*
 * Feeds the formatter well-formed and malformed reports in one table and compares only the
 * resulting message, with null standing for a dropped report.
 */
import { expect, it } from 'vitest';
import { formatRendererDiagnostic } from './renderer-diagnostic';

/**
 * The fractions show the rounding: 70.4 becomes 70 and 12.6 becomes 13.
 */
const task = { kind: 'long-task', durationMs: 70.4, startTimeMs: 12.6 };
const error = { kind: 'window-error', message: 'x is not a function' };

it.each<[unknown, string | null]>([
  [task, '[renderer] Long task duration_ms=70 start_time_ms=13'],
  [{ ...task, durationMs: 150_000 }, null],
  [{ ...task, startTimeMs: -1 }, null],
  [{ ...task, durationMs: Number.NaN }, null],
  [
    { ...error, source: 'app', line: 10, column: 4, stack: 'at f' },
    '[window-error] x is not a function\nLocation: app:10:4\nat f',
  ],
  [{ ...error, line: 10 }, '[window-error] x is not a function'],
  [{ ...error, message: 'ResizeObserver loop limit exceeded.' }, null],
  [
    { kind: 'unhandled-rejection', message: 'Unhandled promise rejection', details: 'boom' },
    '[unhandled-rejection] Unhandled promise rejection\nDetails: boom',
  ],
  [{ kind: 'other', message: 'text' }, null],
  ['text', null],
])('formatRendererDiagnostic(%j) returns the message %j', (payload, message) => {
  // A dropped report has no `message`, so `?? null` turns the undefined into the null that the
  // table expects.
  expect(formatRendererDiagnostic(payload)?.message ?? null).toBe(message);
});
