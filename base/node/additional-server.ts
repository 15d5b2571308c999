import { createServer, type Server, type ServerOpts } from 'node:net';

/**
 * Creates a server that passes its connections to the given server, which thereby gets a second address. Refuses
 * connections once the given server has stopped listening.
 */
export function createAdditionalServer(server: Server): Server {
  // Servers store their socket options in these properties. The new server needs the same ones, because the given
  // server relies on how its connections open and close.
  const { allowHalfOpen, pauseOnConnect, noDelay } = server as Server & ServerOpts;
  return createServer({ allowHalfOpen, pauseOnConnect, noDelay }, (socket) => {
    if (server.listening) server.emit('connection', socket);
    else socket.destroy();
  });
}
