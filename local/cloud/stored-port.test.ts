/*
 * Runs real servers on this computer's loopback addresses to check how a service gets its port and
 * keeps it. The port is stored in a temporary folder under the service's name, and a first start
 * derives it from the clock. Both tests therefore replace the clock, but leave timers and network
 * events real.
 */
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { type AddressInfo, connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import { listenOnStoredPort } from './stored-port';

const portOf = (server: Server) => (server.address() as AddressInfo).port;

it('a new service does not take the port of another service that is just restarting', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'ports-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const ports = new Set<number>();
  for (let count = 1; count <= 400; count += 1) {
    const server = createServer();
    await listenOnStoredPort(server, { folder, name: `port-${count}` });
    ports.add(portOf(server));
    await once(server.close(), 'close');
    // Moves the frozen clock by one period, so the next first candidate is one port higher, for
    // example 21500, then 21501. Without this step, each closed server's port would be picked
    // again.
    vi.setSystemTime(Date.now() + 100);
  }
  expect(ports.size).toBe(400);
});

it('a service that is available as "localhost" reserves its port for both IPv4 and IPv6', async (context) => {
  const folder = await mkdtemp(join(tmpdir(), 'ports-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const first = createServer((socket) => socket.end('the service'));
  onTestFinished(() => void first.close());
  await listenOnStoredPort(first, { folder, listensOnIpv4AndIpv6: true });
  const port = portOf(first);
  const other = createServer();
  // Turns a failure into its error code, so that the result can be checked twice: for missing
  // IPv6, then for the taken port.
  const taken = once(other.listen(port, '::1'), 'listening').catch((error) => error.code);
  if ((await taken) === 'EADDRNOTAVAIL') context.skip('This computer has no IPv6.');
  expect(await taken).toBe('EADDRINUSE');
  const [heard] = await once(connect(port, '::1'), 'data');
  expect(String(heard)).toBe('the service');
  // Closing the first server also closes its second one, which frees the port on ::1 for `other`.
  await once(first.close(), 'close');

  await once(other.listen(port, '::1'), 'listening');
  onTestFinished(() => void other.close());
  // The stored port is the sole candidate here, so the start fails instead of moving to another
  // port.
  const late = listenOnStoredPort(createServer(), { folder, listensOnIpv4AndIpv6: true });
  await expect(late).rejects.toMatchObject({ code: 'EADDRINUSE', port });
  const newcomer = createServer();
  onTestFinished(() => void newcomer.close());
  // No port is stored under this name. The clock still stands, so the candidates are the same as
  // for `first`, and the port that `other` holds on ::1 is skipped, for example from 21500 to
  // 25279.
  await listenOnStoredPort(newcomer, { folder, name: 'new', listensOnIpv4AndIpv6: true });
  expect(portOf(newcomer)).not.toBe(port);
});
