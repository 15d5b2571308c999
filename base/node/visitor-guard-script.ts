/**
 * Loaded into every Node.js that runs what the application starts, whichever that is: nothing here may fail,
 * take time or keep a process. The build sees to failures while it is loaded.
 */
import { subscribe } from 'node:diagnostics_channel';
import { readFileSync, writeSync } from 'node:fs';
import type { Socket } from 'node:net';
import { CONNECTION_TABLES, type OtherEnd, otherEndIn } from './system/connection-table';

const NOTICE = `
Vostrel has cut a connection from another account of this computer: servers that it starts answer your own account alone.
If that was a program of yours, such as a reverse proxy, start this server in a terminal instead.
`;

let hasTold = false;

/** A connection that was reset is in no table any more; what came before can still be read from it. */
const isReset = (socket: Socket) => Reflect.get(socket, '_handle').getpeername({}) !== 0;

function otherEndOf(socket: Socket): OtherEnd {
  // A long table comes in pieces, between which a row can slip through.
  for (const path of [...CONNECTION_TABLES, ...CONNECTION_TABLES]) {
    const end = otherEndIn(readFileSync(path, 'latin1'), socket, process.getuid?.());
    if (end !== 'away') return end;
  }
  return isReset(socket) ? 'nobody' : 'away';
}

// Heard before anything is read from the connection.
subscribe('net.server.socket', (message) => {
  try {
    const { socket } = message as { socket: Socket };
    // Not a connection of the network.
    if (!socket.localAddress) return;
    const end = otherEndOf(socket);
    // Who has hung up already wants no answer, but may have sent an order, and nobody can tell who it was.
    if (end === 'other-user' || end === 'nobody') socket.destroy();
    if (end !== 'other-user' || hasTold) return;
    hasTold = true;
    writeSync(2, NOTICE);
  } catch {
    // Without a table nobody can tell, and the output may be closed.
  }
});
