import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { stringifyWithCache } from '../json-cache';
import type { Caller, CloudContext } from '../service-module';
import type { RealtimeChannelManager, Subscriber } from './channels';
import type { ConnectionTokenIssuer } from './connection-tokens';
import { createPingTimer, PING_SECONDS } from './pings';
import {
  CLOSE_REASONS,
  type ClientRequest,
  createProtocolError,
  ProtocolError,
  parseClientRequest,
} from './protocol';

/** How long a connection stays open after its token has expired. The client can send a new token in the meantime. */
const REFRESH_GRACE = 25_000;
/**
 * The maximum amount of unsent data. A client that is further behind is disconnected, and recovers the missed messages
 * when it connects again.
 */
const LARGEST_BACKLOG = 32 * 1024 * 1024;

export interface Connection extends Subscriber {
  /** The signed-in user of the connection. Null until the client has signed in. */
  caller: Caller | null;
  close(reason: keyof typeof CLOSE_REASONS): void;
}

export interface ConnectionServices {
  isSignedIn: CloudContext['isSignedIn'];
  tokens: ConnectionTokenIssuer;
  channels: RealtimeChannelManager;
  mayRead(userId: string, channel: string): boolean;
}

/** Wraps a client's websocket. Closes it if the client receives messages too slowly. */
function createConnection(socket: WebSocket): Connection {
  const connection: Connection = {
    caller: null,
    channels: new Set(),
    send(reply) {
      if (socket.readyState !== socket.OPEN) return;
      if (socket.bufferedAmount > LARGEST_BACKLOG) connection.close('slow');
      else socket.send(typeof reply === 'string' ? reply : stringifyWithCache(reply));
    },
    close(reason) {
      const [code, text] = CLOSE_REASONS[reason];
      socket.close(code, text);
    },
  };
  return connection;
}

/** Processes the requests of a websocket one after the other, and closes the websocket when its token has expired. */
export function serveRealtimeConnection(
  socket: WebSocket,
  services: ConnectionServices,
): Connection {
  const { tokens, channels } = services;
  const connection = createConnection(socket);
  const pings = createPingTimer(
    () => connection.send({}),
    () => connection.close('noPong'),
  );
  // Closes the connections of clients that never sign in.
  let expiry = setTimeout(() => connection.close('expired'), REFRESH_GRACE);

  async function authenticate(token: string): Promise<{ expires: true; ttl: number }> {
    const { caller, ttl } = await tokens.read(token);
    const foreign = connection.caller && connection.caller.userId !== caller.userId;
    if (foreign || !services.isSignedIn(caller)) throw createProtocolError('unauthorized');
    connection.caller = caller;
    clearTimeout(expiry);
    expiry = setTimeout(() => connection.close('expired'), ttl * 1000 + REFRESH_GRACE);
    return { expires: true, ttl };
  }

  async function connect(token: string): Promise<object> {
    if (connection.caller) throw createProtocolError('badRequest');
    const expiration = await authenticate(token);
    pings.start();
    return { client: randomUUID(), version: '1', ping: PING_SECONDS, pong: true, ...expiration };
  }

  async function answer(command: ClientRequest): Promise<object> {
    if (command.connect) return { connect: await connect(command.connect.token) };
    const { caller } = connection;
    if (!caller) throw createProtocolError('unauthorized');
    if (command.subscribe) {
      const mayRead = services.mayRead(caller.userId, command.subscribe.channel);
      if (!mayRead) throw createProtocolError('permissionDenied');
      return { subscribe: channels.subscribe(connection, command.subscribe) };
    }
    if (command.unsubscribe) {
      channels.leave(connection, command.unsubscribe.channel);
      return { unsubscribe: {} };
    }
    if (command.refresh) return { refresh: await authenticate(command.refresh.token) };
    if (command.history) return { history: channels.history(connection, command.history) };
    if (command.ping !== undefined) return { ping: {} };
    throw createProtocolError('notAvailable');
  }

  async function handleRequest(line: string): Promise<void> {
    const command = parseClientRequest(line);
    if (!command) {
      connection.close('badRequest');
      return;
    }
    if (command.id === undefined) {
      pings.notePong();
      return;
    }
    try {
      const reply = await answer(command);
      connection.send({ id: command.id, ...reply });
    } catch (error) {
      if (!(error instanceof ProtocolError)) throw error;
      connection.send({ id: command.id, error: { code: error.code, message: error.message } });
    }
  }

  let work = Promise.resolve();
  socket.on('message', (data) => {
    for (const line of String(data).split('\n')) {
      if (line.trim() === '') continue;
      work = work
        .then(() => handleRequest(line))
        .catch((error) => {
          console.error('[cloud] A realtime request failed:', error);
          connection.close('failed');
        });
    }
  });
  socket.on('error', (error) => console.warn('[cloud] Realtime connection failed:', error.message));
  socket.on('close', () => {
    // Wait for all pending requests before ending the client's subscriptions, because a request may still add a
    // subscription.
    void work.then(() => {
      clearTimeout(expiry);
      pings.stop();
      for (const name of Array.from(connection.channels)) channels.leave(connection, name);
    });
  });
  return connection;
}
