/*
 * Checks when the app runner starts, ends and restarts programs, with fake timers and an in-memory
 * store instead of real processes and a database. The fake sites write starts, ends and unexpected
 * exits to one log, which the tests read and empty with `news` after moving the clock. A visit
 * stays open until its `finish` is called, so a test decides how long an app counts as in use.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Deployment } from './deployment-store';
import { createAppRunner } from './published-app-runner';
import type { Site } from './site';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const MINUTES = 60_000;

function openSites(...names: string[]) {
  const runs = new Map<string, (code: number | null) => void>();
  const log: string[] = [];
  let order = names;
  let finish = () => {};
  const deployment = (id: string) => ({ id, project_id: id, is_deployed: 1 }) as Deployment;
  const sites = createAppRunner({
    store: {
      read: (id) => deployment(String(id)),
      deployedAt: deployment,
      deployedByVisit: () => order,
      noteVisit(id) {
        order = [id, ...order.filter((other) => other !== id)];
      },
    },
    async start({ id }) {
      log.push(`start ${id}`);
      const ended = new Promise<number | null>((resolve) => runs.set(id, resolve));
      const site: Partial<Site> = {
        ...(id.startsWith('pages') && { isStatic: true }),
        ended,
        answer: () =>
          new Promise<void>((resolve) => {
            finish = resolve;
          }),
        // Resolves `ended` as well, but the runner has already dropped the site by then, so
        // `onEnded` isn't called and no restart is planned.
        async end() {
          log.push(`end ${id}`);
          runs.get(id)?.(null);
        },
      };
      return site as Site;
    },
    onEnded: (id, reason) => log.push(`${id}: ${reason}`),
  });
  return {
    sites,
    /** Returns the events that were logged since the last call. */
    news: () => log.splice(0),
    crash: (id: string) => runs.get(id)?.(1),
    async visit(id: string) {
      const answered = sites.answer(id, {} as IncomingMessage, {} as ServerResponse);
      // Lets pending promises run, so that the request has reached `answer` and `finish` belongs
      // to this visit.
      await vi.advanceTimersByTimeAsync(0);
      return { answered, finish };
    },
  };
}

it('the five most recently visited apps keep running, and others run only while they are used', async () => {
  const { sites, news, visit } = openSites('a', 'pages', 'b', 'c', 'd', 'e', 'f');
  await sites.wake();
  // Six apps start because `pages` is static and doesn't count towards the five programs. `f`
  // would be the sixth program.
  expect(news()).toEqual(['a', 'pages', 'b', 'c', 'd', 'e'].map((id) => `start ${id}`));
  await vi.advanceTimersByTimeAsync(60 * MINUTES);
  expect(news()).toEqual([]);

  const { answered, finish } = await visit('f');
  expect(news()).toEqual(['start f']);
  await vi.advanceTimersByTimeAsync(16 * MINUTES);
  // The visit moved `f` to the front, so the five programs are now f, a, b, c and d, and `e` ends
  // at its next idle check.
  expect(news()).toEqual(['end e']);
  finish();
  await answered;

  const second = await visit('e');
  expect(news()).toEqual(['start e']);
  await vi.advanceTimersByTimeAsync(16 * MINUTES);
  expect(news()).toEqual(['end d']);
  const retired = sites.retire('e');
  await vi.advanceTimersByTimeAsync(1000);
  // `retire` waits for the open response, here for 1 of at most 5 seconds.
  expect(news()).toEqual([]);
  second.finish();
  await second.answered;
  await vi.advanceTimersByTimeAsync(1000);
  await retired;
  expect(news()).toEqual(['end e']);
});

it('a crashed app is restarted after a pause that doubles with each crash', async () => {
  const { sites, news, crash } = openSites('a');
  await sites.wake();
  // Each run is shorter than 15 minutes, so the pause doubles instead of going back to 10 seconds.
  for (const seconds of [10, 20, 40]) {
    news();
    crash('a');
    await vi.advanceTimersByTimeAsync((seconds - 1) * 1000);
    expect(news()).toEqual(['a: The app ended with exit code 1.']);
    await vi.advanceTimersByTimeAsync(1000);
    expect(news()).toEqual(['start a']);
  }
  await sites.close();
  await vi.advanceTimersByTimeAsync(60 * MINUTES);
  expect(news()).toEqual(['end a']);
});
