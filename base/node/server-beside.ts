import { createServer, type Server } from 'node:net';

/** By which a server is heard at a second place as well, for as long as it listens at its own. */
export const createServerBeside = (server: Server): Server =>
  // As the sockets of web servers are.
  createServer({ allowHalfOpen: true, noDelay: true }, (socket) => {
    if (server.listening) server.emit('connection', socket);
    else socket.destroy();
  });
