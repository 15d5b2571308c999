/*
 * Puts the forwarding functions between real servers on the loopback address: one plays the app,
 * another forwards to it, and a client talks only to the second. Servers and processes are closed
 * through onTestFinished, so they end even if an expectation fails.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished } from 'vitest';
import { findFreePort } from '../../../base/node/free-port';
import { forwardRequest, forwardUpgradeRequest, LOOPBACK_ADDRESS } from './request-forwarding';

async function listen(answer: RequestListener): Promise<number> {
  // Port 0 makes the system choose a free port, which can be read only after the “listening”
  // event.
  const server = createServer(answer).listen(0, LOOPBACK_ADDRESS);
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

it('a page that an app sends in several parts is forwarded completely', async () => {
  const app = await listen((_request, response) => {
    response.write('<h1>Goods</h1>');
    response.write('<p>Tea</p>');
    response.end('<p>Café</p>');
  });
  const front = await listen(
    (request, response) => void forwardRequest({ port: app }, request, response),
  );
  const page = await fetch(`http://${LOOPBACK_ADDRESS}:${front}/`);
  expect(await page.text()).toBe('<h1>Goods</h1><p>Tea</p><p>Café</p>');
});

// Only root can start a process under another user ID, so the test is skipped for other users.
it.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
  'sends no requests to the program of another user that has taken the port of an ended app',
  async () => {
    const port = await findFreePort();
    const script = `require('node:http').createServer((_, answer) => answer.end('his page'))
      .listen(${port}, '${LOOPBACK_ADDRESS}', () => console.log('ready'))`;
    const thief = spawn(process.execPath, ['-e', script], { uid: 65534, gid: 65534, cwd: '/' });
    onTestFinished(() => void thief.kill());
    // Waits until the port is open. Otherwise, a refused connection would also give “nothing”, and
    // the test would pass without checking the owner.
    await once(thief.stdout, 'data');
    const front = await listen((request, response) => {
      forwardRequest({ port }, request, response).catch(() => response.end('nothing'));
    });
    expect(await (await fetch(`http://${LOOPBACK_ADDRESS}:${front}/`)).text()).toBe('nothing');
  },
);

it('if an app answers a WebSocket request with a normal response, only the status is forwarded', async () => {
  const port = await listen((_request, response) => response.end('a private file'));
  const front = createServer().listen(0, LOOPBACK_ADDRESS);
  onTestFinished(() => void front.close());
  front.on(
    'upgrade',
    (request, socket, head) => void forwardUpgradeRequest({ port }, request, socket, head),
  );
  await once(front, 'listening');
  const socket = connect((front.address() as AddressInfo).port, LOOPBACK_ADDRESS);
  const ask = 'GET / HTTP/1.1\r\nHost: app\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n';
  // The second request follows on the same connection. It would be passed on only after an
  // accepted upgrade, so a single status must come back.
  socket.write(ask + ask);
  // Reading the text finishes only when the connection ends, so this also checks that the socket
  // is closed.
  expect(await text(socket)).toBe('HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n');
});
