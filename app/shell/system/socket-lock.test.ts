/*
 * Checks that a lock based on a socket refuses a second claim while it is held, even within the
 * same process, and can be taken again after its server was closed.
 */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { tryToAcquireSocketLock } from './socket-lock';

it.runIf(process.platform === 'linux')(
  'tryToAcquireSocketLock succeeds only after the previous holder of the lock has closed the socket',
  async () => {
    const name = randomUUID().replaceAll('-', '');
    const claim = () => tryToAcquireSocketLock(name, (socket) => socket.destroy());
    const { address, server } = await claim();
    const bound = (await readFile('/proc/net/unix', 'utf8')).split('\n');
    expect(bound.some((line) => line.endsWith(` ${address}`))).toBe(true);
    // The loser still learns the address, through which it could contact the holder.
    expect(await claim()).toEqual({ address, server: null });

    server?.close();
    const next = await claim();
    expect(next.server).not.toBeNull();
    next.server?.close();
  },
);
