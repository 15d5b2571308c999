/*
 * Checks that a websocket which closes while its requests are still queued leaves nothing behind.
 * A bare event emitter stands in for the socket, and the real channel manager is used.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { createRealtimeChannelManager } from './channels';
import { serveRealtimeConnection } from './connection';

beforeEach(() => {
  // `setImmediate` stays real, because the test needs it to let pending promises finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
});
afterEach(() => {
  vi.useRealTimers();
});

it('a connection that closes while requests are being processed leaves no subscriptions or timers', async () => {
  // The state differs from `OPEN`, so replies are dropped and the emitter needs no `send`.
  const socket = Object.assign(new EventEmitter(), { readyState: 3, OPEN: 1, close: vi.fn() });
  const channels = createRealtimeChannelManager({ now: Date.now });
  const mayRead = vi.fn(() => true);
  const connection = serveRealtimeConnection(socket as unknown as WebSocket, {
    isSignedIn: () => true,
    tokens: {
      issue: async () => 'token',
      read: async () => ({ caller: { userId: 'ann', sessionId: 's' }, ttl: 600 }),
    },
    channels,
    mayRead,
  });
  const commands = [
    { id: 1, connect: { token: 'token' } },
    { id: 2, subscribe: { channel: 'chat:user:ann' } },
  ];
  socket.emit('message', commands.map((command) => JSON.stringify(command)).join('\n'));
  socket.emit('close');
  await vi.waitFor(() => expect(mayRead).toHaveBeenCalled());
  await new Promise(setImmediate);
  // The manager's sweep is a fake timer too and would otherwise be counted below.
  channels.close();
  expect(connection.channels.size).toBe(0);
  expect(vi.getTimerCount()).toBe(0);
});
