/*
 * Checks the offline read store against a real browser's IndexedDB. `runWithStore` bundles the
 * store, loads an empty page from a local server and evaluates a test's script there. The script
 * shares its global objects with the store, so a test can replace `setTimeout` or an IndexedDB
 * method to decide when a time limit passes.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, it, onTestFinished } from 'vitest';
import { openBrowser } from './browser';

const STORE = join(import.meta.dirname, '../app/renderer/services/session/offline-read-store.ts');

/** Runs a script in a page. The variable `cache` contains the offline store. */
async function runWithStore(script: string): Promise<unknown> {
  // IndexedDB needs a page with a real origin, which `about:blank` lacks.
  const server = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html');
    response.end('<!doctype html>');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const browser = await openBrowser();
  onTestFinished(async () => {
    await browser.close();
    server.close();
  });
  const page = await browser.newPage();
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await page.goto(origin);
  const browserSession = await page.context().newCDPSession(page);
  await page.exposeFunction('setQuota', (quotaSize?: number) =>
    browserSession.send('Storage.overrideQuotaForOrigin', { origin, quotaSize }),
  );
  const { outputFiles } = await build({
    entryPoints: [STORE],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'store',
  });
  // While `setTimeout` does nothing, no time limit that is set through it can pass on a slow
  // machine. `giveUp` keeps the real timer for tests that need one.
  return page.evaluate(`${outputFiles[0]?.text}; (async () => {
    const cache = store.offlineReadCache;
    const giveUp = setTimeout;
    const never = () => 0;
    globalThis.setTimeout = never;
    ${script}
  })()`);
}

it('the offline store returns the last saved version of a list', async () => {
  // The lists shrink as well as grow: after four items, a list of one must not bring back `x,c,d`.
  const read = await runWithStore(`
    const found = [];
    const write = async (...items) => {
      await cache.writeList('chat', items);
      found.push(await cache.read('chat'));
    };
    await write('a', 'b', 'c');
    await write('a', 'x', 'c', 'd');
    await write('a');
    await cache.write('chat', 'whole');
    found.push(await cache.read('chat'));
    await write('a', 'b');
    await cache.remove('chat');
    found.push((await cache.read('chat')) ?? null);
    await write('a', 'b');
    return found;`);
  expect(read).toEqual(['a,b,c', 'a,x,c,d', 'a', 'whole', 'a,b', null, 'a,b']);
});

it('the offline store writes a value even if the database takes long to open', async () => {
  // `other` stays open and so blocks the deletion, and later requests to open the database wait
  // behind it. The read therefore finds nothing in time. After `other.close()` the deletion runs,
  // `old` is gone, and the waiting `new` is stored.
  const read = await runWithStore(`
    await cache.write('chat', 'old');
    const opening = indexedDB.open('vostrel-offline-reads-v1');
    const other = await new Promise((resolve) => {
      opening.onsuccess = () => resolve(opening.result);
    });
    indexedDB.deleteDatabase('vostrel-offline-reads-v1');
    globalThis.setTimeout = giveUp;
    await cache.write('chat', 'new');
    const before = await cache.read('chat');
    globalThis.setTimeout = never;
    other.close();
    return [before ?? null, await cache.read('chat')];`);
  expect(read).toEqual([null, 'new']);
});

it('reading from the offline store returns undefined if the disk is too slow', async () => {
  // The replaced `getAll` runs the last captured timer callback before the real request starts, so
  // the limit passes at exactly that moment. The second read shows that the data is still there.
  const read = await runWithStore(`
    await cache.writeList('chat', ['a', 'b']);
    let isTooLate = () => {};
    globalThis.setTimeout = (run) => {
      isTooLate = run;
    };
    const { getAll } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.getAll = function (range) {
      isTooLate();
      return getAll.call(this, range);
    };
    const found = await cache.read('chat');
    IDBObjectStore.prototype.getAll = getAll;
    return [found ?? null, await cache.read('chat')];`);
  expect(read).toEqual([null, 'a,b']);
});

it('the offline store can save a list after saving a previous list has exceeded the storage quota', async () => {
  // The long item has 4,000,000 characters, above the quota of 1,000,000 bytes. The next write
  // starts without waiting for this one to be refused.
  const read = await runWithStore(`
    await setQuota(1_000_000);
    await cache.writeList('chat', ['a', 'b']);
    const refused = cache.writeList('chat', ['new', 'long'.repeat(1_000_000)]);
    await cache.writeList('chat', ['new', 'b', 'c']);
    await refused;
    return cache.read('chat');`);
  expect(read).toBe('new,b,c');
});
