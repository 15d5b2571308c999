/*
 * Bundles the read store and runs it in a real browser page, on an empty document from a local
 * server. The script in the page writes lists and whole texts under one key and reads the key back
 * after each change. The collected results are compared at the end, outside the browser.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { build } from 'esbuild';
import { expect, it, onTestFinished } from 'vitest';
import { openBrowser } from './browser';

const STORE = join(import.meta.dirname, '../app/renderer/services/session/read-store.ts');

it('a long text that grows is read as it was written last', async () => {
  const server = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html');
    response.end('<!doctype html>');
  });
  // Port 0 lets the system choose a free port, which is known only after the server is listening.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const browser = await openBrowser();
  onTestFinished(async () => {
    await browser.close();
    server.close();
  });
  const page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  // Keeps the bundle in memory and makes its exports available as the global variable "store",
  // which the script in the page uses.
  const { outputFiles } = await build({
    entryPoints: [STORE],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'store',
  });
  const read = await page.evaluate(`${outputFiles[0]?.text}; (async () => {
    const cache = store.offlineReadCache;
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
    return found;
  })()`);
  // Lists are read back joined by commas. A shorter list must leave nothing of a longer one
  // behind, and a list written after removal must start afresh.
  expect(read).toEqual(['a,b,c', 'a,x,c,d', 'a', 'whole', 'a,b', null, 'a,b']);
}, 120_000);
