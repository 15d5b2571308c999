import { createServer, type Server, type ServerOpts } from 'node:net';

/** By which a server is heard at a second place as well, for as long as it listens at its own. */
export function createServerBeside(server: Server): Server {
  // Where its sockets are kept: the server relies on how they begin and end.
  const { allowHalfOpen, pauseOnConnect, noDelay } = server as Server & ServerOpts;
  return createServer({ allowHalfOpen, pauseOnConnect, noDelay }, (socket) => {
    if (server.listening) server.emit('connection', socket);
    else socket.destroy();
  });
}
