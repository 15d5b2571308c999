/*
 * Starts a small app in a temporary folder and asks it for files through a front server that hands
 * each request to site.answer. The word “sesame” marks content that must not reach visitors. All
 * tests share the running app and its folder, and some requests rewrite data/guests.json, so a
 * test that needs this file first asks for /accept-invitation. For GET requests, the text “Not
 * found.” tells a withheld response from the app's own 404, which is empty.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestOptions, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type Site, startAppVersion } from './site';
import { createCommandRunnerForPublishedApps } from './version-commands';

/** A server that sends any file in its folder to visitors, as with `express.static(__dirname)`. */
const SERVER = `const { createServer } = require('node:http');
  const { readFileSync, writeFileSync } = require('node:fs');
  const path = require('node:path');
  const { gzipSync } = require('node:zlib');
  const GUESTS = path.join(__dirname, 'data', 'guests.json');
  const routes = {
    '/api/guests.db': (response) => response.end('an export'),
    '/accept-invitation'(response) {
      writeFileSync(GUESTS, '["sesame"]');
      response.end();
    },
    '/data/guests.json?while-changing'(response) {
      const before = readFileSync(GUESTS);
      writeFileSync(GUESTS, '["Bob", "sesame"]');
      response.end(before);
    },
  };
  createServer(({ url, headers }, response) => {
    if (routes[url]) return routes[url](response);
    const address = decodeURIComponent(url.replace(/^http:..[^/]*|[?].*/g, ''));
    let file;
    try {
      file = readFileSync(path.join(__dirname, address.replace(/[/]+$/, '')));
    } catch {
      return response.writeHead(404).end();
    }
    const [, from] = /^bytes=(\\d+)-/.exec(headers.range) ?? [];
    if (from) return response.writeHead(206).end(file.subarray(from));
    if (headers['x-translated']) return response.end('import "a";' + file);
    if (headers['x-as-text']) return response.end(file.toString());
    const isCompressed = headers['accept-encoding']?.includes('gzip') || headers['x-compressed'];
    if (!isCompressed) return response.end(file);
    response.writeHead(200, { 'Content-Encoding': 'gzip' }).end(gzipSync(file));
  }).listen(process.env.PORT, '127.0.0.1'); // sesame`;
/**
 * What page.js refers to decides what is public here: it imports cart.ts and sum.ts and plays
 * goods.db, but only fetches the address /accounts, so accounts.ts stays private. The bytes 0xff
 * and 0xfe in guests.db change when the app sends the file as text. The comparison leaves out such
 * characters on both sides, so a zero byte and “sesame” remain and still match.
 */
const FILES: Record<string, string | Buffer> = {
  'package.json': '{"scripts":{"start":"node app/server.js"}}',
  'app/server.js': SERVER,
  'app/.env': 'PASSWORD=sesame',
  'app/guests.db': Buffer.concat([Buffer.from([0xff, 0, 0xfe]), Buffer.from('sesame')]),
  'app/index.html': '<a href="/">Home</a><script src="server/page.js"></script>',
  'app/server/page.js': 'import "./cart"; import "@/sum"; play("goods.db"); fetch("/accounts")',
  'app/accounts.ts': 'sesame',
  'app/server/cart.ts': 'cart()',
  'app/src/sum.ts': 'sum()',
  'app/goods.db': 'tea, coffee',
};

describe('the proxy in front of a published app', () => {
  const folder = mkdtempSync(join(tmpdir(), 'offered-'));
  let site: Site;
  let door: Server;

  beforeAll(async () => {
    for (const [path, content] of Object.entries(FILES)) {
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      writeFileSync(join(folder, path), content);
    }
    // The app writes guests.json into this folder but doesn't create the folder itself.
    mkdirSync(join(folder, 'app/data'));
    const { signal } = new AbortController();
    const startCommand = createCommandRunnerForPublishedApps();
    site = await startAppVersion({ folder, variables: {}, startCommand, signal, onOutput() {} });
    door = createServer((asked, response) => void site.answer(asked, response));
    await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve));
  });
  // The app has to end before its folder is deleted, because it reads and writes files there.
  afterAll(async () => {
    door.close();
    await site.end();
    rmSync(folder, { recursive: true });
  });

  /** Sends the address exactly as written. `fetch` would normalize it and, for example, remove `..`. */
  const ask = (path: string, options: RequestOptions = {}): Promise<[number?, string?]> =>
    new Promise((resolve, reject) => {
      const { port } = door.address() as AddressInfo;
      request({ host: '127.0.0.1', port, path, ...options }, async (answer) => {
        resolve([answer.statusCode, await text(answer)]);
      })
        .once('error', reject)
        .end();
    });

  it('withholds private files, however their addresses are written', async () => {
    // The file doesn't exist yet, so this is the app's own empty 404.
    expect(await ask('/data/guests.json')).toEqual([404, '']);
    // Creates guests.json while the app is running, so a list of private files made at the start
    // would miss it.
    await ask('/accept-invitation');
    const withheld = [404, 'Not found.\n'];
    for (const file of ['server.js', 'accounts.ts', '.env', 'guests.db', 'data/guests.json']) {
      // Encodes the first letter or digit, so “server.js” becomes “%73erver.js”.
      const encoded = file.replace(/\w/, (letter) => `%${letter.charCodeAt(0).toString(16)}`);
      // The app resolves all these spellings to the same file.
      for (const address of [
        `/${file}`,
        `//${file}`,
        `/${file}/`,
        `/a//../${file}`,
        `/${encoded}`,
        `/a%2f..%2f${file}`,
        `http://app/${file}`,
        `/${file}?a=b`,
      ]) {
        // Compares the address too, so that a failure shows which spelling got through.
        expect([address, await ask(address)]).toEqual([address, withheld]);
      }
      // A range would leave out the start of the file, which is the part that is compared. With
      // X-Compressed, the app compresses even if the request doesn't accept it, so the response
      // has to be refused because of its Content-Encoding.
      for (const headers of [
        { Range: 'bytes=1-' },
        { 'Accept-Encoding': 'gzip' },
        { 'X-As-Text': 'yes' },
        { 'X-Compressed': 'yes' },
      ]) {
        expect([headers, await ask(`/${file}`, { headers })]).toEqual([headers, withheld]);
      }
      // A response to HEAD has no content, so only the status can show that the file was withheld.
      expect(await ask(`/${file}`, { method: 'HEAD' })).toEqual([404, '']);
    }
  });

  it('sends code that is compiled for browsers, but not the code of the server', async () => {
    // Makes the app put an import in front of the file, as a compiler might. The response then no
    // longer starts like the file, so comparing contents can't recognize server.js.
    const headers = { 'X-Translated': 'yes' };
    expect(await ask('//server.js', { headers })).toEqual([404, 'Not found.\n']);
    for (const path of ['/server/page.js', '/server/cart.ts', '/src/sum.ts']) {
      expect([path, (await ask(path, { headers }))[0]]).toEqual([path, 200]);
    }
  });

  it('withholds a private file even if the file changes while the app is sending it', async () => {
    await ask('/accept-invitation');
    // The app reads ["sesame"], writes a longer list, and then sends the old content. The check
    // finds only the new list on disk, and the two differ from the third character on. Because the
    // file changed after the request, just its first two characters, [", are compared, and they
    // match.
    expect(await ask('/data/guests.json?while-changing')).toEqual([404, 'Not found.\n']);
  });

  it('allows a URL that ends with the name of a private file if the app generates the response', async () => {
    // The address ends like the private guests.db, but “an export” doesn't start like that file,
    // so it is sent.
    expect(await ask('/api/guests.db')).toEqual([200, 'an export']);
  });

  it('supports range requests for a data file that the app’s pages use', async () => {
    const headers = { Range: 'bytes=5-' };
    // Counting from 0, byte 5 of “tea, coffee” is the “c”. A check would have removed the Range
    // header and led to status 200 with the whole file, so 206 shows that none was applied.
    expect(await ask('/goods.db', { headers })).toEqual([206, 'coffee']);
  });
});
