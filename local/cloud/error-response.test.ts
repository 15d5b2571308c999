/*
 * Throws an error with a disk-full code or a disk-full message from git in a small Hono app, and
 * checks that the response has status 507 and the code `disk_full`.
 */
import { Hono } from 'hono';
import { expect, it } from 'vitest';
import { createErrorResponse } from './error-response';

it.each([
  { code: 'SQLITE_FULL' },
  { code: 'ENOSPC' },
  { message: 'fatal: unable to write loose object file: No space left on device' },
])('the response for the error %s says that the disk is full', async (error) => {
  const app = new Hono();
  app.onError(createErrorResponse);
  app.get('/', () => {
    // The third case replaces the message 'no room' and sets no code, so only its text can
    // identify it.
    throw Object.assign(new Error('no room'), error);
  });
  const answer = await app.request('/');
  expect(answer.status).toBe(507);
  expect(await answer.json()).toMatchObject({ detail: { code: 'disk_full' } });
});
