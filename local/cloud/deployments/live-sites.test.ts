/*
 * Follows one app through two runs with fake timers: the first ends by idleness, the second by
 * `retire`. Each visit stays unanswered until the test calls `finish`, and `counts` gives the
 * number of starts and ends so far.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Deployment } from './deployment-store';
import { createLiveSites } from './live-sites';
import type { Site } from './site';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const MINUTES = 60_000;

it('runs an app only while somebody uses it', async () => {
  let finish = () => {};
  // Each request replaces `finish`, so it completes the latest one only.
  const answer = () =>
    new Promise<void>((resolve) => {
      finish = resolve;
    });
  const end = vi.fn(async () => {});
  // `ended` never resolves, so this site doesn't stop by itself.
  const site = { answer, end, ended: new Promise(() => {}) } as unknown as Site;
  const start = vi.fn(async () => site);
  const sites = createLiveSites({
    store: { deployedAt: () => ({ id: 'd' }) as Deployment },
    start,
  });
  const visit = async () => {
    const answered = sites.answer('shop', {} as IncomingMessage, {} as ServerResponse);
    // Advancing by zero lets waiting promises go on, so that the request reaches the site.
    await vi.advanceTimersByTimeAsync(0);
    return answered;
  };
  const counts = () => [start, end].map(({ mock }) => mock.calls.length);

  const first = visit();
  // A long answer is use, too.
  await vi.advanceTimersByTimeAsync(20 * MINUTES);
  expect(counts()).toEqual([1, 0]);
  finish();
  await first;
  // The idle time of 15 minutes counts from the end of the answer: 14 minutes are too few, 16
  // enough.
  await vi.advanceTimersByTimeAsync(14 * MINUTES);
  expect(counts()).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(2 * MINUTES);
  expect(counts()).toEqual([1, 1]);

  const second = visit();
  await vi.advanceTimersByTimeAsync(0);
  expect(counts()).toEqual([2, 1]);
  // A new version waits for the last answers of the old one.
  const retired = sites.retire('d');
  await vi.advanceTimersByTimeAsync(1000);
  expect(counts()).toEqual([2, 1]);
  finish();
  await second;
  await vi.advanceTimersByTimeAsync(1000);
  await retired;
  expect(counts()).toEqual([2, 2]);
});
