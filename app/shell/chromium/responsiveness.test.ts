/*
 * Drives the watcher with fake timers and a stub session, and counts its reports for pages that
 * answer, hang or show a dialog.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RESPONSE_TIMEOUT_MS, watchResponsiveness } from './responsiveness';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function createSession(answer: () => Promise<unknown>) {
  const listeners = new Map<string, () => void>();
  return {
    raise: (name: string) => listeners.get(name)?.(),
    send: answer as never,
    on: ((name: string, listener: () => void) => {
      listeners.set(name, listener);
      return () => listeners.delete(name);
    }) as never,
  };
}

it.each([
  ['answers', () => Promise.resolve({}), null, 0],
  ['is stuck', () => new Promise(() => {}), null, 1],
  ['waits for its user', () => new Promise(() => {}), 'Page.javascriptDialogOpening', 0],
])('reports unresponsive pages only: one that %s', async (_name, answer, event, expected) => {
  const session = createSession(answer);
  const onUnresponsive = vi.fn();
  const stop = watchResponsiveness(session, onUnresponsive);
  // The first check starts after 15 s and would report at 45 s. At 29 s its timeout is still
  // running, so the dialog has to cancel it.
  await vi.advanceTimersByTimeAsync(RESPONSE_TIMEOUT_MS - 1000);
  if (event) session.raise(event);
  // In these 120 s a stuck page is reported just once, because its unanswered check blocks later
  // ones.
  await vi.advanceTimersByTimeAsync(4 * RESPONSE_TIMEOUT_MS);
  expect(onUnresponsive).toHaveBeenCalledTimes(expected);
  stop();
  expect(vi.getTimerCount()).toBe(0);
});
