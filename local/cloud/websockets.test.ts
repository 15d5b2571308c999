/*
 * Sends handwritten HTTP requests through plain TCP sockets, because ordinary clients would reject
 * or rewrite such addresses and headers. Each test starts a service of its own and closes it even
 * if an assertion fails.
 */
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { startTestService } from './test-service';

it('the service keeps running after websocket requests with an invalid address or header', async () => {
  const service = await startTestService();
  const { host, port, hostname } = new URL(service.address);
  const ask = (path: string, headers = '') =>
    new Promise<string>((resolve, reject) => {
      const socket = connect(Number(port), hostname);
      socket.once('data', (data) => {
        socket.destroy();
        // The response begins with `HTTP/1.1 404`, for example, so characters 9 to 11 are the
        // status code.
        resolve(String(data).slice(9, 12));
      });
      socket.once('error', reject);
      socket.write(
        `GET ${path} HTTP/1.1\r\nHost: ${host}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n${headers}\r\n`,
      );
    });
  try {
    for (const path of ['//', 'http://', 'http://[', '/\\', 'http://a:99999/', '*', '/%ff']) {
      expect(await ask(path), path).toBe('404');
    }
    expect(await ask('/connection/websocket?%ff')).toBe('400');
    expect(await ask('/agents/runtime-link', 'Authorization: Bearer \xff.\r\n')).toBe('401');
    // An ordinary request still succeeds after all the invalid ones.
    expect((await fetch(`${service.address}/health`)).status).toBe(200);
  } finally {
    await service.close();
  }
});

it('an HTTP/1.1 request that offers an upgrade to HTTP/2 receives a normal response', async () => {
  const service = await startTestService();
  const { host, port, hostname } = new URL(service.address);
  try {
    const socket = connect(Number(port), hostname);
    // `close` makes the server end the connection after its response; without it, `text` would
    // keep waiting. The content length is the 18 bytes of the JSON body.
    socket.write(
      `POST /auth/dev-login HTTP/1.1\r\nHost: ${host}\r\nConnection: Upgrade, HTTP2-Settings, close\r\n` +
        'Upgrade: h2c\r\nHTTP2-Settings: AAMAAABkAAQ\r\nContent-Length: 18\r\n\r\n{"profile":"host"}',
    );
    expect(await text(socket)).toMatch(/^HTTP\/1.1 200 [\s\S]*access_token/);
  } finally {
    await service.close();
  }
});
