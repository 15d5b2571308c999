/*
 * Tests the session manager directly on an in-memory database, without the HTTP service. The clock
 * and the database size are controlled here to reach an exact expiry time and a full disk.
 */
import { expect, it } from 'vitest';
import { openDatabase } from '../tables/open-database';
import { createAccountStore } from './accounts';
import { createSessionManager } from './sessions';

it('sessions can be renewed while the disk is full', async () => {
  const database = openDatabase(':memory:');
  const { id } = createAccountStore(database, Date.now).byProfile('host');
  const key = new Uint8Array(32);
  const sessions = createSessionManager({
    database,
    key,
    now: Date.now,
    // With 0, no token is refused because of its time of issue.
    tokensExpiredBefore: () => 0,
  });
  const { refresh_token } = await sessions.start(id);
  // Simulates a full disk: the database can't grow any more.
  database.pragma('max_page_count = 1');

  // The old token is renewed repeatedly, which adds a row each time until the free space is used
  // up. Getting the same token back shows that the fallback for a full disk was reached.
  let renewed = await sessions.refresh(refresh_token);
  while (renewed && renewed.refresh_token !== refresh_token) {
    renewed = await sessions.refresh(refresh_token);
  }
  expect(await sessions.verifyAccessToken(String(renewed?.access_token))).toMatchObject({
    userId: id,
  });
  database.close();
});

it('access tokens are accepted for 15 minutes', async () => {
  const database = openDatabase(':memory:');
  let now = Date.parse('2026-01-01');
  const { id } = createAccountStore(database, () => now).byProfile('host');
  const key = new Uint8Array(32);
  const sessions = createSessionManager({
    database,
    key,
    now: () => now,
    tokensExpiredBefore: () => 0,
  });
  const { access_token: token } = await sessions.start(id);
  expect(await sessions.verifyAccessToken(token)).toMatchObject({ userId: id });
  // The start is a whole second, so the expiry isn't rounded: 1 ms before 15 minutes passes,
  // exactly 15 minutes fails.
  now += 15 * 60_000 - 1;
  expect(await sessions.verifyAccessToken(token)).toMatchObject({ userId: id });
  now += 1;
  expect(await sessions.verifyAccessToken(token)).toBeNull();
  database.close();
});
