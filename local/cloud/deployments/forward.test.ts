/*
 * Tests `forwardRequest` between real servers on this computer: `fetch` asks a front server, which
 * forwards the request to the port of an app. One test covers an answer written in pieces, the
 * other a port that a different user's process holds.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { freePort } from '../../../base/node/free-port';
import { forwardRequest, HERE } from './forward';

/**
 * Port 0 lets the system pick a free port, which is known only after "listening".
 */
async function listen(answer: RequestListener): Promise<number> {
  const server = createServer(answer).listen(0, HERE);
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

it('brings the whole page of an app that writes it in pieces', async () => {
  const app = await listen((_request, response) => {
    response.write('<h1>Goods</h1>');
    response.write('<p>Tea</p>');
    response.end('<p>Café</p>');
  });
  const front = await listen(
    (request, response) => void forwardRequest({ port: app }, request, response),
  );
  const page = await fetch(`http://${HERE}:${front}/`);
  expect(await page.text()).toBe('<h1>Goods</h1><p>Tea</p><p>Café</p>');
});

// Only root may start a process as another user.
it.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'brings nothing to another user who has taken the port of an app that has ended',
  async () => {
    const port = await freePort();
    const script = `require('node:http').createServer((_, answer) => answer.end('his page'))
      .listen(${port}, '${HERE}', () => console.log('ready'))`;
    const thief = spawn(process.execPath, ['-e', script], { uid: 65534, gid: 65534, cwd: '/' });
    onTestFinished(() => void thief.kill());
    // The script prints once it listens. Without this wait, a refused connection could also lead
    // to "nothing", and the test would prove little.
    await once(thief.stdout, 'data');
    const front = await listen((request, response) => {
      // A rejection means that nothing was answered yet, so the front server can still write its
      // own text.
      forwardRequest({ port }, request, response).catch(() => response.end('nothing'));
    });
    expect(await (await fetch(`http://${HERE}:${front}/`)).text()).toBe('nothing');
  },
);
