/*
 * Lets a route of a small Hono app throw an error with each code, and checks that `failureAnswer`
 * turns it into status 507 with `disk_full`.
 */
import { Hono } from 'hono';
import { expect, it } from 'vitest';
import { failureAnswer } from './failure-answer';

it.each(['SQLITE_FULL', 'ENOSPC'])('says that the disk is full: %s', async (code) => {
  const app = new Hono();
  app.onError(failureAnswer);
  app.get('/', () => {
    throw Object.assign(new Error('no room'), { code });
  });
  const answer = await app.request('/');
  expect(answer.status).toBe(507);
  expect(await answer.json()).toMatchObject({ detail: { code: 'disk_full' } });
});
