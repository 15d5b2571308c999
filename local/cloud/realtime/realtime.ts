/*
 * Connects clients to realtime channels over a WebSocket, and issues the tokens for it through an
 * HTTP route. Each opened socket goes to `serveRealtimeConnection`, together with the token
 * issuer, the channel manager and the check of read access. The set of open connections is shared:
 * the upgrade handler fills it, while shutdown, access checks and session ends go through it.
 */
import { WebSocketServer } from 'ws';
import type { CloudContext } from '../service-module';
import { createRealtimeChannelManager } from './channels';
import { type Connection, serveRealtimeConnection } from './connection';
import { createConnectionTokenIssuer } from './connection-tokens';
import type { Realtime } from './contract';

const WEBSOCKET_PATH = '/connection/websocket';
const CATALOG_CHANNEL = 'chat:catalog:local';

export function createRealtimeServer(
  context: Pick<CloudContext, 'now' | 'keyFor' | 'isSignedIn' | 'conversationRole'>,
): Realtime {
  const server = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024 });
  const connections = new Set<Connection>();
  const channels = createRealtimeChannelManager(context);
  const tokens = createConnectionTokenIssuer(context);

  // Asks for the role at the time of the call, so a removed participant fails the next check. For
  // user `u1`, the name `chat:user:u2` fits no rule, and the result is false.
  function mayRead(userId: string, name: string): boolean {
    if (name === CATALOG_CHANNEL || name === `chat:user:${userId}`) return true;
    const conversationId = /^chat:conversation:(.+)$/.exec(name)?.[1];
    return (
      conversationId !== undefined && context.conversationRole(userId, conversationId) !== null
    );
  }

  return {
    module: {
      name: 'realtime',
      routes(app) {
        app.post('/auth/centrifugo-token', async (c) =>
          c.json({ token: await tokens.issue(c.get('caller')), catalog_channel: CATALOG_CHANNEL }),
        );
      },
      websockets: {
        [WEBSOCKET_PATH]: (request, socket, head) =>
          server.handleUpgrade(request, socket, head, (opened) => {
            const { isSignedIn } = context;
            const connection = serveRealtimeConnection(opened, {
              isSignedIn,
              tokens,
              channels,
              mayRead,
            });
            connections.add(connection);
            // Without this, closed connections would stay in the set, and later loops would still
            // send to them.
            opened.on('close', () => connections.delete(connection));
          }),
      },
      async close() {
        channels.close();
        for (const connection of connections) connection.close('shutdown');
        server.close();
        // Terminates connections whose clients don't complete the closing handshake in time.
        const forceTimer = setTimeout(() => {
          for (const client of server.clients) client.terminate();
        }, 500);
        // Lets the process exit earlier if nothing else keeps it running.
        forceTimer.unref();
      },
    },

    publish: channels.publish,

    // Call this after a role has changed, because `mayRead` uses the current role. The connection
    // stays open and loses only the channels that its user may no longer read.
    recheckAccess(userId) {
      for (const connection of connections) {
        if (connection.caller?.userId !== userId) continue;
        // Loops over a copy, so that leaving a channel can't disturb the iteration.
        for (const name of Array.from(connection.channels)) {
          if (mayRead(userId, name)) continue;
          channels.leave(connection, name);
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
