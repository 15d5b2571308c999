/*
 * Runs the client against a local server that interrupts one request, rejects the next and then
 * restarts, and expects a new request each time. It also checks that an invitation in the open
 * response reaches the callback.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { expect, it, vi } from 'vitest';
import { findFreePort } from '../../../base/node/free-port';
import { keepCloudServiceRunning } from './keep-cloud-service-in-use';

it('the keep-alive request to the cloud service is sent again after the request was rejected or interrupted', async () => {
  const server = createServer();
  const nextRequest = async () => (await once(server, 'request'))[1] as ServerResponse;
  // Uses a port outside the range that the operating system assigns automatically, so that the port is still free when
  // the server restarts.
  const port = await findFreePort();
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');

  const first = nextRequest();
  const invited = vi.fn();
  keepCloudServiceRunning(`http://127.0.0.1:${port}/lease`, invited, 10);
  // Three lines arrive, but just the last has the invitation form, so the callback must run
  // exactly once, with `a`.
  (await first).write('{"lease":"held"}\n{}\n{"invitation":"a"}\n');
  await vi.waitFor(() => expect(invited.mock.calls).toEqual([['a']]));
  const second = nextRequest();
  (await first).destroy();
  const refused = await second;
  // Registered before the 503 is sent, so that the retry it causes can't be missed.
  const third = nextRequest();
  refused.writeHead(503).end();
  await third;

  const closed = once(server, 'close');
  server.close();
  server.closeAllConnections();
  await closed;
  server.listen(port, '127.0.0.1');
  const again = await nextRequest();
  expect(again.req.url).toBe('/lease');
  server.close();
  server.closeAllConnections();
});
