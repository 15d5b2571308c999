import { once } from 'node:events';
import { createServer as createWebServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { expect, it } from 'vitest';
import { checkPortReady } from '../../../../../../base/node/check-port-ready';
import type { PreviewConfig } from '../../../contract/previews';
import { reconcilePreviewPort } from './preview-port-conflicts';
import { checkHttpReady } from './preview-readiness';
import {
  previewUsesAppReadiness,
  reportedPreviewUrl,
  sameHost,
  withPreviewUrl,
} from './preview-reported-url';

const recipe = (change: Partial<PreviewConfig> = {}): PreviewConfig => ({
  version: 1,
  cwd: '/project',
  command: '/usr/bin/node',
  args: [],
  expectedUrl: 'http://localhost:3000/shop?a=1',
  readinessCheck: { type: 'http', url: 'http://localhost:3000/health' },
  ...change,
});

it.each([
  ['localhost', '127.0.0.1', true],
  ['app.localhost', '[::1]', true],
  ['[::1]', '::1', true],
  ['LOCALHOST', 'localhost', true],
  ['127.0.0.1', '::1', false],
  ['localhost', '127.0.0.2', false],
])('sameHost tells whether %s and %s may refer to the same server: %s', (one, other, isSame) => {
  expect([sameHost(one, other), sameHost(other, one)]).toEqual([isSame, isSame]);
});

it('withPreviewUrl replaces the host and port of the page and of its readiness check', () => {
  const there = 'http://[::1]:3001/';
  expect(withPreviewUrl(recipe(), there)).toEqual(
    recipe({
      expectedUrl: 'http://[::1]:3001/shop?a=1',
      readinessCheck: { type: 'http', url: 'http://[::1]:3001/health' },
    }),
  );
  const port = recipe({ readinessCheck: { type: 'port', port: 3000 } });
  expect(withPreviewUrl(port, there).readinessCheck).toEqual({
    type: 'port',
    port: 3001,
    host: '::1',
  });
  const beside = recipe({ readinessCheck: { type: 'port', port: 9000 } });
  expect(previewUsesAppReadiness(beside)).toBe(false);
  expect(withPreviewUrl(beside, there)).toBe(beside);
});

it('reportedPreviewUrl returns the last local address that a server has printed', () => {
  const colour = '\u001b[36m';
  expect(
    reportedPreviewUrl([
      'Local: http://localhost:1/',
      `  ${colour}➜  Local:\u001b[39m   ${colour}http://localhost:\u001b[1m2\u001b[22m/${colour}`,
      'Local: http://user:word@localhost:3/',
      'Local: http://192.168.1.5:4/',
      'Network: http://localhost:5/',
    ]),
  ).toBe('http://localhost:2/');
  expect(reportedPreviewUrl(['On http://localhost:1/'])).toBeNull();
});

it('reconcilePreviewPort replaces a port that is in use, both in the arguments and in the environment', async () => {
  const stranger = createServer((socket) => socket.end()).listen(0, '127.0.0.1');
  await once(stranger, 'listening');
  const { port } = stranger.address() as { port: number };
  const busy = recipe({
    args: ['-p', `${port}`, '--port', `${port}`, `--port=${port}`],
    env: { PORT: `${port}`, OTHER: `${port}` },
    expectedUrl: `http://localhost:${port}/`,
    readinessCheck: { type: 'http' },
  });
  const moved = await reconcilePreviewPort(busy);
  const other = new URL(moved.expectedUrl).port;
  expect(other).not.toBe(`${port}`);
  expect(moved).toMatchObject({
    args: ['-p', `${port}`, '--port', other, `--port=${other}`],
    env: { PORT: other, OTHER: `${port}` },
    readinessCheck: { url: `http://localhost:${other}/` },
  });
  for (const unchanged of [
    { ...busy, args: [], env: {} },
    { ...busy, shell: { enabled: true, command: 'x' } },
    { ...busy, expectedUrl: `http://app.localhost:${port}/` },
  ]) {
    expect(await reconcilePreviewPort(unchanged)).toBe(unchanged);
  }

  const { signal } = new AbortController();
  expect(await checkPortReady(port, '127.0.0.1', signal)).toBe(true);
  expect(await checkPortReady(port, '127.0.0.1', AbortSignal.abort())).toBe(false);
  expect(await checkHttpReady(`http://127.0.0.1:${port}/`, undefined, signal)).toBe(false);
  stranger.close();
});

it('checkHttpReady follows redirects and requires an expected status', async () => {
  const site = createWebServer((request, response) => {
    if (request.url === '/') response.writeHead(302, { Location: '/home' });
    else response.statusCode = request.url === '/home' ? 200 : 404;
    response.end('text');
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const { port } = site.address() as AddressInfo;
  const { signal } = new AbortController();
  const refused: string[] = [];
  const ask = (path: string, expected?: number[]) =>
    checkHttpReady(`http://127.0.0.1:${port}${path}`, expected, signal, (hindrance) =>
      refused.push(hindrance),
    );
  expect([await ask('/'), await ask('/x'), await ask('/x', [404]), await ask('/', [404])]).toEqual([
    true,
    false,
    true,
    false,
  ]);
  expect(refused.map((text) => /status \d+/.exec(text)?.[0])).toEqual(['status 404', 'status 200']);
  site.close();
});
