/*
 * Publishes small Node apps through a real service and checks what visitors receive while one
 * version replaces another. Requests run in the background during each publish, and their distinct
 * answers are compared at the end, so a single error page would show up as an extra entry. The
 * apps are written so that their versions either can run side by side or compete for a port or a
 * lock file.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, expect, it } from 'vitest';
import { findFreePort } from '../../../base/node/free-port';
import { requestLikeBrowser, startTestPublishingService } from './deployment-fixture';

const { service, open, close } = await startTestPublishingService();
afterAll(close);

/**
 * Sends requests in three parallel loops until the returned function is called, which then
 * resolves to the distinct answers in the order in which they first appeared.
 */
function keepSendingRequests(address: string) {
  const seen = new Set<string>();
  let isOver = false;
  const ask = async () => {
    for (let isLast = false; !isLast; ) {
      // Copied before the request, so each loop still sends one complete request after the stop
      // and is certain to see the final state.
      isLast = isOver;
      const { status, text } = await requestLikeBrowser(address);
      seen.add(`${status} ${text}`);
      await wait(5);
    }
  };
  const asked = Promise.all([ask(), ask(), ask()]);
  return async () => {
    isOver = true;
    await asked;
    return [...seen];
  };
}

const app = (start: string, files: Record<string, string>) => ({
  'package.json': JSON.stringify({ scripts: { start } }),
  ...files,
});

it('no requests are lost while a new version replaces one that responds slowly', async () => {
  const shop = await open('Slow');
  const server = (words: string) =>
    app('node server.js', {
      'server.js': `require('node:http').createServer((request, answer) =>
        setTimeout(() => answer.end('${words}'), request.url === '/long' ? 6000 : 0)
      ).listen(process.env.PORT, process.env.HOST);`,
    });
  const first = await shop.until(await shop.publish(shop.commit(server('first'))), 'live');
  const address = String(first.cloud_run_uri);
  const stop = keepSendingRequests(address);
  // Begins on the first version and takes 6 seconds, so that version must keep running until this
  // response is out, even if the second is already live.
  const long = requestLikeBrowser(`${address}/long`);
  await shop.until(await shop.publish(shop.commit(server('second'))), 'live');
  expect(await stop()).toEqual(['200 first', '200 second']);
  expect(await long).toMatchObject({ status: 200, text: 'first' });
});

it('the live version of an app is stopped before the new version starts if both versions need the same port or database', async () => {
  const port = await findFreePort();
  // The error handler hides a port conflict, so a second version that started beside the first
  // would fetch its text from the first version's API and answer `first`.
  const withApi = (words: string) =>
    app('node api.js & node server.js', {
      'api.js': `setTimeout(() => require('node:http').createServer((_, answer) =>
        answer.end('${words}')).on('error', () => {}).listen(${port}, '127.0.0.1'), 300);`,
      'server.js': `require('node:http').createServer(async (_, answer) => {
        for (;;) {
          const api = await fetch('http://127.0.0.1:${port}').catch(() => null);
          if (api) return answer.end(await api.text());
        }
      }).listen(process.env.PORT, process.env.HOST);`,
    });
  /** An app whose database can be opened by only one program at a time, and takes a moment to close. */
  const withDatabase = (words: string) =>
    app('node server.js', {
      'server.js': `const { openSync, unlinkSync } = require('node:fs');
        const lock = process.env.DATA_DIR + '/lock';
        try { openSync(lock, 'wx'); } catch { throw new Error('database is locked'); }
        process.on('SIGTERM', () => setTimeout(() => { unlinkSync(lock); process.exit(); }, 600));
        ${words === 'broken' ? "unlinkSync(lock); throw new Error('no such table');" : ''}
        require('node:http').createServer((_, answer) =>
          setTimeout(() => answer.end('${words}'), ${words === 'slow' ? 2000 : 0}))
          .listen(process.env.PORT, process.env.HOST);`,
    });
  for (const [name, version] of [
    ['Api', withApi],
    ['Database', withDatabase],
  ] as const) {
    const shop = await open(name);
    const first = await shop.until(await shop.publish(shop.commit(version('first'))), 'live');
    const stop = keepSendingRequests(String(first.cloud_run_uri));
    await shop.until(await shop.publish(shop.commit(version('second'))), 'live');
    expect(await stop(), name).toEqual(['200 first', '200 second']);
  }

  const resting = await open('Resting');
  const early = await resting.publish(resting.commit(withDatabase('first')));
  const address = String((await resting.until(early, 'live')).cloud_run_uri);
  await service.restart();
  const slow = await resting.publish(resting.commit(withDatabase('slow')));
  await resting.until(slow, 'verifying');
  // This visit arrives while the new version is still `verifying`. It must wait for that version,
  // whose answers take 2 seconds, and not be answered by the former one.
  expect(await requestLikeBrowser(address)).toMatchObject({ status: 200, text: 'slow' });

  const shop = await open('Broken');
  const first = await shop.until(await shop.publish(shop.commit(withDatabase('first'))), 'live');
  const stop = keepSendingRequests(String(first.cloud_run_uri));
  const broken = await shop.publish(shop.commit(withDatabase('broken')));
  // The lock is opened before this error is thrown, so the message shows that the first version
  // had already been stopped. Otherwise the output would say that the database is locked.
  expect((await shop.until(broken, 'failed')).runner_output).toContain('no such table');
  // The broken version removes its lock before it fails, so the first version can start again and
  // answer the requests that waited.
  expect(await stop()).toEqual(['200 first']);
});
