/*
 * Tests InterfaceServer against real files in a temporary folder, by calling `answer` directly
 * instead of opening a port. The first tests share one server, while the reload test creates its
 * own, because it changes the files between requests.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { addConnectSources, INTERFACE_ORIGIN, InterfaceServer } from './interface-server';

let folder: string;
let server: InterfaceServer;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'interface-'));
  // Lies next to the served `pages` folder, so that a path which escapes from there would find a
  // real file.
  await writeFile(join(folder, 'secret.txt'), 'secret');
  await mkdir(join(folder, 'pages'));
  await writeFile(join(folder, 'pages', 'index.html'), 'index');
  await writeFile(join(folder, 'pages', 'app.js'), 'app');
  server = new InterfaceServer(async () => 'http://127.0.0.1:1');
  server.serve({
    folder: join(folder, 'pages'),
    contentSecurityPolicy: "default-src 'self'",
    scripts: { '/settings.js': () => 'settings' },
  });
});
afterAll(() => rm(folder, { recursive: true }));

// In the last case, "%2f" is decoded only after the URL has been parsed, which gives
// "/../../secret.txt". Normalizing turns this into "/secret.txt", which doesn't exist inside
// `pages`.
it.each([
  ['/', true, 200, 'index'],
  ['/project/42', true, 200, 'index'],
  ['/app.js?v=1', false, 200, 'app'],
  ['/settings.js', false, 200, 'settings'],
  ['/missing.js', false, 404, 'File not found.'],
  ['/..%2f..%2fsecret.txt', false, 404, 'File not found.'],
])(
  'the interface server returns index.html for every page address, and 404 for missing files (path: "%s", page address: %s, status: %i, content: "%s")',
  async (path, isDocument, status, body) => {
    const answer = await server.answer(INTERFACE_ORIGIN + path, isDocument);
    expect([answer.status, answer.body.toString()]).toEqual([status, body]);
    const policy = answer.headers['Content-Security-Policy'];
    expect(policy).toBe(
      body === 'index' ? "default-src 'self'; connect-src 'self' http://127.0.0.1:1" : undefined,
    );
  },
);

it('reloading a page of the application’s interface loads the current content of the page’s files', async () => {
  const changing = join(folder, 'changing');
  const write = async (text: string) => {
    await writeFile(join(changing, 'index.html'), `<script src="/app.js"></script>${text}`);
    await writeFile(join(changing, 'app.js'), text);
  };
  const read = async () => {
    const page = await server.answer(`${INTERFACE_ORIGIN}/`, true);
    const script = await server.answer(`${INTERFACE_ORIGIN}/app.js`, false);
    // Both files end with the same three-letter text, which shows the version that was served.
    return [page, script].map(({ body }) => body.toString().slice(-3));
  };
  await mkdir(changing);
  await write('old');
  const server = new InterfaceServer(async () => '');
  // Starts to read `index.html` in advance, and then the script it refers to. The first `read`
  // uses up these copies, so the second one must get the new text from the disk.
  server.serve({ folder: changing });
  expect(await read()).toEqual(['old', 'old']);
  await write('new');
  expect(await read()).toEqual(['new', 'new']);
});

// The extended `connect-src` moves to the end. Without one, it is derived from `default-src`,
// where 'none' is dropped, because it can't be combined with other sources. A policy with neither
// stays unchanged.
it.each([
  [
    "connect-src 'self' https://a.example; img-src data:",
    "img-src data:; connect-src 'self' https://a.example X",
  ],
  ["default-src 'none'", "default-src 'none'; connect-src X"],
  ['img-src data:', 'img-src data:'],
])('addConnectSources changes the Content Security Policy "%s" to "%s"', (policy, expected) => {
  expect(addConnectSources(policy, 'X')).toBe(expected);
});
