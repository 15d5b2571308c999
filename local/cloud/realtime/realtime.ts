import { randomUUID } from 'node:crypto';
import { jwtVerify, SignJWT } from 'jose';
import { type WebSocket, WebSocketServer } from 'ws';
import { z } from 'zod';
import type { Caller, CloudContext } from '../area';
import { writeJson, writtenJson } from '../json-text';
import { ChannelLog } from './channel-log';
import type { Realtime } from './contract';

const WEBSOCKET_PATH = '/connection/websocket';
const CATALOG_CHANNEL = 'chat:catalog:local';
const TOKEN_SECONDS = 600;
/** How long after its token's end a connection may take to present the next one. */
const REFRESH_GRACE = 25_000;
const PING_SECONDS = 8;
const PONG_WITHIN = 8_000;
const LOG_KEPT_FOR = 10 * 60_000;
/** A reader this far behind is cut off; it recovers what it missed when it connects again. */
const LARGEST_BACKLOG = 32 * 1024 * 1024;

const position = z.object({ offset: z.number().default(0), epoch: z.string().default('') });
const channel = z.string().min(1).max(255);

/** One line of the client; exactly one of the members besides `id` is there. */
const clientCommand = z.object({
  id: z.number().optional(),
  connect: z.object({ token: z.string().default('') }).optional(),
  refresh: z.object({ token: z.string().default('') }).optional(),
  subscribe: position.extend({ channel, recover: z.boolean().default(false) }).optional(),
  unsubscribe: z.object({ channel }).optional(),
  history: z
    .object({
      channel,
      limit: z.number().int().default(0),
      since: position.optional(),
      reverse: z.boolean().default(false),
    })
    .optional(),
  ping: z.unknown().optional(),
});
type ClientCommand = z.infer<typeof clientCommand>;

function readCommand(line: string): ClientCommand | null {
  try {
    return clientCommand.parse(JSON.parse(line));
  } catch {
    return null;
  }
}

/** An answer that the client's library understands by its code. */
class ProtocolError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

const ERRORS = {
  unauthorized: [101, 'unauthorized'],
  permissionDenied: [103, 'permission denied'],
  alreadySubscribed: [105, 'already subscribed'],
  badRequest: [107, 'bad request'],
  notAvailable: [108, 'not available'],
  tokenExpired: [109, 'token expired'],
} as const;
function protocolError(name: keyof typeof ERRORS): ProtocolError {
  const [code, message] = ERRORS[name];
  return new ProtocolError(code, message);
}

/** Codes from 3500 on tell the client not to connect again. */
const CLOSE = {
  shutdown: [3001, 'shutdown'],
  failed: [3004, 'internal server error'],
  badRequest: [3501, 'bad request'],
  expired: [3005, 'connection expired'],
  slow: [3008, 'slow'],
  noPong: [3012, 'no pong'],
  signedOut: [3503, 'force disconnect'],
} as const;

interface Connection {
  caller: Caller | null;
  channels: Set<string>;
  send(reply: object | string): void;
  close(reason: keyof typeof CLOSE): void;
}

export function createRealtime(
  context: Pick<CloudContext, 'now' | 'keyFor' | 'isSignedIn' | 'conversationRole'>,
): Realtime {
  const signingKey = context.keyFor('realtime-token');
  const server = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024 });
  const connections = new Set<Connection>();
  const subscribers = new Map<string, Set<Connection>>();
  const logs = new Map<string, ChannelLog>();
  const sweep = setInterval(() => {
    for (const [name, log] of logs) {
      if (!subscribers.has(name) && context.now() - log.lastUsed > LOG_KEPT_FOR) logs.delete(name);
    }
  }, 60_000);
  sweep.unref();

  function logOf(name: string): ChannelLog {
    let log = logs.get(name);
    if (!log) {
      log = new ChannelLog(context.now());
      logs.set(name, log);
    }
    return log;
  }

  function mayRead(userId: string, name: string): boolean {
    if (name === CATALOG_CHANNEL || name === `chat:user:${userId}`) return true;
    const conversationId = /^chat:conversation:(.+)$/.exec(name)?.[1];
    return (
      conversationId !== undefined && context.conversationRole(userId, conversationId) !== null
    );
  }

  const issueToken = (caller: Caller) =>
    new SignJWT({ sid: caller.sessionId })
      .setProtectedHeader({ alg: 'HS256' })
      .setSubject(caller.userId)
      .setExpirationTime(Math.floor(context.now() / 1000) + TOKEN_SECONDS)
      .sign(signingKey);

  async function readToken(token: string): Promise<{ caller: Caller; ttl: number }> {
    if (!token) throw protocolError('unauthorized');
    try {
      const currentDate = new Date(context.now());
      const { payload } = await jwtVerify(token, signingKey, { currentDate });
      const ttl = Math.max(1, (payload.exp ?? 0) - Math.floor(context.now() / 1000));
      return { caller: { userId: payload.sub ?? '', sessionId: String(payload.sid) }, ttl };
    } catch {
      throw protocolError('tokenExpired');
    }
  }

  function leave(connection: Connection, name: string): void {
    connection.channels.delete(name);
    const others = subscribers.get(name);
    others?.delete(connection);
    if (others?.size === 0) subscribers.delete(name);
  }

  function subscribe(
    connection: Connection,
    caller: Caller,
    request: NonNullable<ClientCommand['subscribe']>,
  ): object {
    const name = request.channel;
    if (!mayRead(caller.userId, name)) throw protocolError('permissionDenied');
    if (connection.channels.has(name)) throw protocolError('alreadySubscribed');
    const log = logOf(name);
    log.lastUsed = context.now();
    const missed = request.recover ? log.since(request) : null;
    connection.channels.add(name);
    const others = subscribers.get(name) ?? new Set();
    subscribers.set(name, others.add(connection));
    return {
      recoverable: true,
      positioned: true,
      epoch: log.epoch,
      // Each recovered publication moves the client's position on from here.
      offset: missed ? request.offset : log.offset,
      ...(request.recover ? { was_recovering: true, recovered: missed !== null } : {}),
      ...(missed ? { publications: missed } : {}),
    };
  }

  function history(connection: Connection, request: NonNullable<ClientCommand['history']>): object {
    if (!connection.channels.has(request.channel)) throw protocolError('permissionDenied');
    const log = logOf(request.channel);
    const found = request.since ? log.since(request.since) : log.latest();
    if (!found) throw new ProtocolError(112, 'unrecoverable position');
    const ordered = request.reverse ? [...found].reverse() : found;
    const count = request.limit < 0 ? ordered.length : request.limit;
    return { ...log.position, publications: ordered.slice(0, count) };
  }

  function serve(socket: WebSocket): void {
    let expiry: NodeJS.Timeout | undefined;
    let missingPong: NodeJS.Timeout | undefined;
    let pings: NodeJS.Timeout | undefined;
    const connection: Connection = {
      caller: null,
      channels: new Set(),
      send(reply) {
        if (socket.readyState !== socket.OPEN) return;
        if (socket.bufferedAmount > LARGEST_BACKLOG) connection.close('slow');
        else socket.send(typeof reply === 'string' ? reply : writeJson(reply));
      },
      close(reason) {
        const [code, text] = CLOSE[reason];
        socket.close(code, text);
      },
    };
    connections.add(connection);
    // Whoever never signs in does not stay either.
    expiry = setTimeout(() => connection.close('expired'), REFRESH_GRACE);

    async function authenticate(token: string): Promise<{ expires: true; ttl: number }> {
      const { caller, ttl } = await readToken(token);
      const foreign = connection.caller && connection.caller.userId !== caller.userId;
      if (foreign || !context.isSignedIn(caller)) throw protocolError('unauthorized');
      connection.caller = caller;
      clearTimeout(expiry);
      expiry = setTimeout(() => connection.close('expired'), ttl * 1000 + REFRESH_GRACE);
      return { expires: true, ttl };
    }

    async function answer(command: ClientCommand): Promise<object> {
      if (command.connect) {
        if (connection.caller) throw protocolError('badRequest');
        const expiration = await authenticate(command.connect.token);
        pings = setInterval(() => {
          connection.send({});
          missingPong ??= setTimeout(() => connection.close('noPong'), PONG_WITHIN);
        }, PING_SECONDS * 1000);
        return {
          connect: {
            client: randomUUID(),
            version: '1',
            ping: PING_SECONDS,
            pong: true,
            ...expiration,
          },
        };
      }
      const { caller } = connection;
      if (!caller) throw protocolError('unauthorized');
      if (command.subscribe) return { subscribe: subscribe(connection, caller, command.subscribe) };
      if (command.unsubscribe) {
        leave(connection, command.unsubscribe.channel);
        return { unsubscribe: {} };
      }
      if (command.refresh) return { refresh: await authenticate(command.refresh.token) };
      if (command.history) return { history: history(connection, command.history) };
      if (command.ping !== undefined) return { ping: {} };
      throw protocolError('notAvailable');
    }

    async function take(line: string): Promise<void> {
      const command = readCommand(line);
      if (!command) {
        connection.close('badRequest');
        return;
      }
      if (command.id === undefined) {
        clearTimeout(missingPong);
        missingPong = undefined;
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
          .then(() => take(line))
          .catch((error) => {
            console.error('[cloud] A realtime request failed:', error);
            connection.close('failed');
          });
      }
    });
    socket.on('error', (error) =>
      console.warn('[cloud] Realtime connection failed:', error.message),
    );
    socket.on('close', () => {
      clearTimeout(expiry);
      clearTimeout(missingPong);
      clearInterval(pings);
      connections.delete(connection);
      for (const name of [...connection.channels]) leave(connection, name);
    });
  }

  return {
    area: {
      name: 'realtime',
      routes(app) {
        app.post('/auth/centrifugo-token', async (c) =>
          c.json({ token: await issueToken(c.get('caller')), catalog_channel: CATALOG_CHANNEL }),
        );
      },
      websockets: {
        [WEBSOCKET_PATH]: (request, socket, head) =>
          server.handleUpgrade(request, socket, head, serve),
      },
      async close() {
        clearInterval(sweep);
        for (const connection of connections) connection.close('shutdown');
        server.close();
        // A client that does not answer the farewell must not hold the service up.
        const late = setTimeout(() => {
          for (const client of server.clients) client.terminate();
        }, 500);
        late.unref();
      },
    },

    publish(name, data) {
      const log = logOf(name);
      const publication = writeJson({ offset: log.offset + 1, data });
      const push = writeJson({ push: { channel: name, pub: writtenJson(publication) } });
      log.append(publication, context.now());
      for (const connection of subscribers.get(name) ?? []) connection.send(push);
    },

    recheckAccess(userId) {
      for (const connection of connections) {
        if (connection.caller?.userId !== userId) continue;
        for (const name of [...connection.channels]) {
          if (mayRead(userId, name)) continue;
          leave(connection, name);
          connection.send({
            push: { channel: name, unsubscribe: { code: 2000, reason: 'access revoked' } },
          });
        }
      }
    },

    disconnectSession(sessionId) {
      for (const connection of connections) {
        if (connection.caller?.sessionId === sessionId) connection.close('signedOut');
      }
    },
  };
}
