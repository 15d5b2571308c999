import { join } from 'node:path';
import { Hono } from 'hono';
import Database from 'libsql';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createErrorResponse } from './error-response';
import { delayWritesWhileLocked } from './locked-database';
import { startTestService, type TestService } from './test-service';

let path: string;
let service: TestService;
let other: Database.Database;

beforeEach(async () => {
  service = await startTestService((folder) => {
    path = join(folder, 'cloud.db');
  });
  other = new Database(path);
});
afterEach(async () => {
  other.close();
  await service.close();
});

it('a write request waits while another program has locked the database, but read requests are answered', async () => {
  const host = await service.signIn('host');
  other.exec('BEGIN IMMEDIATE');
  let answered = false;
  const created = host.request('POST', '/chat/conversations', {}).finally(() => {
    answered = true;
  });
  for (let n = 0; n < 3; n += 1) await host.json('GET', '/chat/conversations');
  expect(answered).toBe(false);
  other.exec('ROLLBACK');
  expect((await created).status).toBe(200);
});

it('a write request fails with a retryable error if the database stays locked', async () => {
  const database = new Database(path);
  const app = new Hono();
  app.onError(createErrorResponse);
  app.post('/late', () => database.exec('BEGIN IMMEDIATE') as never);
  app.use(delayWritesWhileLocked(database, 100));
  app.post('/new', (c) => c.json({}));
  other.exec('BEGIN IMMEDIATE');
  for (const route of ['/late', '/new']) {
    const answer = await app.request(route, { method: 'POST' });
    expect(answer.status).toBe(503);
    expect(await answer.json()).toMatchObject({ detail: { retryable: true } });
  }
  other.exec('ROLLBACK');
  expect((await app.request('/new', { method: 'POST' })).status).toBe(200);
  database.close();
});
