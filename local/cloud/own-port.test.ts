/*
 * Opens and closes 400 servers in turn, each with a port name of its own, and expects
 * listenOnOwnPort to choose a different port every time.
 */
import { once } from 'node:events';
import { mkdtemp } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { removeFolder } from '../../base/node/remove-folder-fixture';
import { listenOnOwnPort } from './own-port';

it('gives the port of a service to no other one while it is started anew', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'ports-'));
  onTestFinished(() => removeFolder(folder));
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const ports = new Set<number>();
  for (let count = 1; count <= 400; count += 1) {
    const server = createServer();
    ports.add(await listenOnOwnPort(server, { folder, name: `port-${count}` }));
    await once(server.close(), 'close');
    // Moves the faked date on by one moment of pickPort, so that the next first attempt begins at
    // the following port.
    vi.setSystemTime(Date.now() + 100);
  }
  expect(ports.size).toBe(400);
});
