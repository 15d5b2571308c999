import { createServer, type Server, type ServerOpts } from 'node:net';

/**
 * Creates a server that makes the given server available at a second address. It passes on all connections, and closes
 * them if the given server has stopped listening.
 */
export function createAdditionalServer(server: Server): Server {
  // Copies the socket options of the given server, which decide how connections are closed, for example.
  const { allowHalfOpen, pauseOnConnect, noDelay } = server as Server & ServerOpts;
  return createServer({ allowHalfOpen, pauseOnConnect, noDelay }, (socket) => {
    if (server.listening) server.emit('connection', socket);
    else socket.destroy();
  });
}
