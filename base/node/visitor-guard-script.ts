/**
 * Loaded into every Node.js that runs what the application starts, whichever that is: nothing here may fail,
 * take time or keep a process. The build sees to failures while it is loaded.
 */
import { subscribe } from 'node:diagnostics_channel';
import { readFileSync, writeSync } from 'node:fs';
import type { Socket } from 'node:net';
import { CONNECTION_TABLES, otherEndIn } from './system/connection-table';

const NOTICE = `
Vostrel has cut a connection from another account of this computer: servers that it starts answer your own account alone.
If that was a program of yours, such as a reverse proxy, start this server in a terminal instead.
`;

let hasTold = false;

function isOfOtherUser(socket: Socket): boolean {
  // A long table comes in pieces, between which a row can slip through.
  for (const path of [...CONNECTION_TABLES, ...CONNECTION_TABLES]) {
    const end = otherEndIn(readFileSync(path, 'latin1'), socket, process.getuid?.());
    if (end !== 'away') return end === 'other-user';
  }
  return false;
}

// Heard before anything is read from the connection.
subscribe('net.server.socket', (message) => {
  try {
    const { socket } = message as { socket: Socket };
    if (!socket.remoteAddress || !isOfOtherUser(socket)) return;
    socket.destroy();
    if (hasTold) return;
    hasTold = true;
    writeSync(2, NOTICE);
  } catch {
    // Without a table nobody can tell, and the output may be closed.
  }
});
