/*
 * Checks reconnection against a real HTTP server on the loopback interface. The server drops the
 * first connection, answers the second with 503, and is finally shut down and started again.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it } from 'vitest';
import { holdCloudServiceLease } from './cloud-service-lease';

it('holds the lease again when the service has lost it, refused it or was away', async () => {
  const server = createServer();
  const nextRequest = async () => (await once(server, 'request'))[1] as ServerResponse;
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;

  // Starts listening before the action that causes the request, since `once` misses earlier
  // events.
  const first = nextRequest();
  holdCloudServiceLease(`http://127.0.0.1:${port}/lease`, 10);
  (await first).write('{"lease":"held"}\n');
  const second = nextRequest();
  (await first).destroy();
  const third = nextRequest();
  (await second).writeHead(503).end();
  await third;

  const closed = once(server, 'close');
  server.close();
  server.closeAllConnections();
  await closed;
  // Reuses the first port, because the client keeps requesting the same address.
  server.listen(port, '127.0.0.1');
  const again = await nextRequest();
  expect(again.req.url).toBe('/lease');
  server.close();
  server.closeAllConnections();
});
