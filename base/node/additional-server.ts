import { createServer, type Server, type ServerOpts } from 'node:net';

/**
 * Creates a server that accepts connections at a second address and passes them on to the given server. If the given
 * server has stopped listening, these connections are closed.
 */
export function createServerForAdditionalAddress(mainServer: Server): Server {
  // Copies the socket options of the given server, so that both servers treat connections in the same way.
  const { allowHalfOpen, pauseOnConnect, noDelay } = mainServer as Server & ServerOpts;
  return createServer({ allowHalfOpen, pauseOnConnect, noDelay }, (socket) => {
    if (mainServer.listening) mainServer.emit('connection', socket);
    else socket.destroy();
  });
}
