/*
 * Gives the tracker a real request from Node's `fetch`, then an imitation of a browser's request,
 * and checks that only the second one lets the wait end.
 */
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, it, vi } from 'vitest';
import { createWindowRequestTracker } from './window-requests';

afterEach(() => vi.useRealTimers());

it('requests from Node.js programs don’t count as a sign that the application window has loaded', async () => {
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    requests.push(request);
    response.end();
  }).listen(0, '127.0.0.1');
  await vi.waitUntil(() => server.listening);
  await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}/health`);
  server.close();

  // Only `performance` is faked, so the tracker's pauses and `setImmediate` still run in real
  // time. The clock reaches 10 and later 20 seconds: more than the 3 quiet seconds, but less than
  // the limit of 60, which would end the wait without any request.
  vi.useFakeTimers({ toFake: ['performance'] });
  const detector = createWindowRequestTracker();
  for (const request of requests) detector.recordRequest(request);
  vi.advanceTimersByTime(10_000);
  let isLoaded = false;
  void detector.waitUntilWindowLoaded().then(() => {
    isLoaded = true;
  });
  await new Promise(setImmediate);
  expect(isLoaded).toBe(false);

  detector.recordRequest({ headers: { 'sec-fetch-site': 'same-origin' } } as never);
  vi.advanceTimersByTime(10_000);
  await detector.waitUntilWindowLoaded();
});
