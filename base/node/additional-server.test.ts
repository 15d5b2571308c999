/*
 * Checks with real sockets that the main server and the additional one end a connection alike. The
 * main server is tested first and keeps listening, because the additional one destroys connections
 * otherwise.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { createServerForAdditionalAddress } from './additional-server';

it('a server from createServerForAdditionalAddress closes a connection as soon as the client has finished sending', async () => {
  const server = createServer((socket) => socket.resume());
  for (const place of [server, createServerForAdditionalAddress(server)]) {
    await once(place.listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void place.close());
    const { port } = place.address() as AddressInfo;
    const visitor = connect({ port, host: '127.0.0.1', allowHalfOpen: true });
    onTestFinished(() => void visitor.destroy());
    visitor.resume().end('The whole message');
    const signal = AbortSignal.timeout(5000);
    // `false` means that the socket closed without an error.
    expect(await once(visitor, 'close', { signal })).toEqual([false]);
  }
});
