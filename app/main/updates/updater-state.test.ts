/*
 * Replays lists of events on a new updater for version 1.2.0 and checks the state that it then
 * shows. `after` applies the events in order; the fixed `NOW` and random numbers make the retry
 * times exact. The events declared between the tests are shared, and `checks` is a round of later
 * checks that ends by finding 1.3.0 again.
 */
import { expect, it } from 'vitest';
import {
  createUpdaterState,
  getNextUpdaterState,
  retryDelayMs,
  type UpdateEvent,
} from './updater-state';

const NOW = new Date('2026-01-02T03:04:05.000Z');
const AWAY = { code: 'update_transient_failure', message: 'Away.', recoverable: true };
/**
 * 0.5 cancels the random part, so the first retry comes exactly 30 s after `NOW`, at 03:04:35.
 */
const failure: UpdateEvent = { type: 'check-failed', error: AWAY, random: 0.5 };

const after = (...events: UpdateEvent[]) =>
  events.reduce(
    (machine, event) => getNextUpdaterState(machine, event, NOW),
    createUpdaterState('1.2.0', { supported: true, message: '' }),
  );

it('a failed update check is retried eight times, and again when the user requests a check', () => {
  expect(after(failure).shown).toMatchObject({
    status: 'retrying',
    retry: { attempt: 1, nextRetryAt: '2026-01-02T03:04:35.000Z' },
  });
  // Eight failures lead to the eighth retry and the ninth ends the series. A tenth doesn't start a
  // new one, but a request by the user does.
  const nine = Array<UpdateEvent>(9).fill(failure);
  expect(after(...nine.slice(1)).shown.retry?.attempt).toBe(8);
  expect(after(...nine).shown).toMatchObject({
    status: 'attention',
    message: 'Update service is still unavailable. Vostrel will check again later.',
    retry: null,
  });
  expect(after(...nine, failure).shown.status).toBe('attention');
  expect(after(...nine, { type: 'check-wanted-by-user' }, failure).shown.retry?.attempt).toBe(1);
});

it.each<UpdateEvent>([
  { type: 'check-started' },
  { type: 'update-found', version: '1.3.0' },
  { type: 'nothing-found' },
  failure,
])('an installation continues after the late event $type', (event) => {
  // `downloaded` is declared further down, which works because test bodies run after the whole
  // module has been evaluated.
  expect(after(downloaded, { type: 'install-started' }, event).shown.status).toBe('installing');
});

const update = { version: '1.3.0', file: 'archive' };
const found: UpdateEvent = { type: 'update-found', version: '1.3.0' };
const begun: UpdateEvent = { type: 'download-started' };
const downloaded: UpdateEvent = { type: 'download-finished', update };
const lost = { code: 'update_download_failed', message: 'The disk is full.', recoverable: true };
const checks: UpdateEvent[] = [
  { type: 'check-started' },
  failure,
  { type: 'check-started' },
  found,
];

it.each<[string, UpdateEvent[], string]>([
  ['download', [found, begun, { type: 'download-failed', error: lost }], lost.message],
  [
    'installation',
    [found, begun, downloaded, { type: 'install-not-started', message: 'No.' }],
    'No.',
  ],
  ['installation before the start', [{ type: 'install-recovered', update, error: 'Cut.' }], 'Cut.'],
])(
  'the reason why the %s failed is shown until the next attempt, even after further checks',
  (_, events, reason) => {
    expect(after(...events, ...checks).shown.error?.message).toBe(reason);
    expect(after(...events, ...checks, begun, downloaded, ...checks).shown.error).toBeNull();
    const newer: UpdateEvent = { type: 'update-found', version: '1.4.0' };
    // The reason belongs to 1.3.0, so it isn't shown with 1.4.0.
    expect(after(...events, newer).shown.error).toBeNull();
  },
);

it.each([
  [1, 24_000, 36_000],
  [5, 384_000, 576_000],
  [8, 720_000, 1_080_000],
])('retry %i of a failed update check follows after %i to %i ms', (attempt, least, most) => {
  // 0 and 1 give the extremes, 20% either side of 480,000 ms for attempt 5 and of the 900,000 ms
  // limit for attempt 8.
  expect([0, 1].map((random) => retryDelayMs(attempt, random))).toEqual([least, most]);
});
