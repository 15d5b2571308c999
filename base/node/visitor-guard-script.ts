/**
 * Loaded into every Node.js that runs what the application starts, whichever that is: nothing here may fail,
 * take time or keep a process. The build sees to failures while it is loaded.
 */
import { subscribe } from 'node:diagnostics_channel';
import { closeSync, openSync, readSync, writeSync } from 'node:fs';
import type { Server, Socket } from 'node:net';
import { setTimeout } from 'node:timers';
import { createServerBeside } from './server-beside';
import { CONNECTION_TABLES, type OtherEnd, otherEndOf } from './system/connection-table';

const NOTICE = `
Vostrel has cut a connection from another account of this computer: servers that it starts answer your own account alone.
If that was a program of yours, such as a reverse proxy, start this server in a terminal instead.
`;

let hasTold = false;

/** A connection that was reset is in no table any more; what came before can still be read from it. */
const isReset = (socket: Socket) => Reflect.get(socket, '_handle').getpeername({}) !== 0;

/** No smaller than a page of the system's memory: then it writes whole rows each time. */
const piece = Buffer.alloc(65_536);

/** A table can have thousands of rows, and the connection waits: it is read as far as to its own. */
function findIn(path: string, lookInto: (table: string) => OtherEnd): OtherEnd {
  const file = openSync(path, 'r');
  try {
    for (;;) {
      const length = readSync(file, piece, 0, piece.length, null);
      if (length === 0) return 'away';
      const end = lookInto(piece.toString('latin1', 0, length));
      if (end !== 'away') return end;
    }
  } finally {
    closeSync(file);
  }
}

function whoVisits(socket: Socket): OtherEnd {
  const lookInto = otherEndOf(socket, process.getuid?.());
  // Between two pieces a row can slip through.
  for (const path of [...CONNECTION_TABLES, ...CONNECTION_TABLES]) {
    const end = findIn(path, lookInto);
    if (end !== 'away') return end;
  }
  return isReset(socket) ? 'nobody' : 'away';
}

/** Connections to a server beside that of the app. */
const besides = new WeakSet<Socket>();

/** What the app's own server would see of them: some apps serve this address alone. */
const AS_AT_ITS_OWN = {
  remoteAddress: { value: '127.0.0.1' },
  remoteFamily: { value: 'IPv4' },
};

// Heard before anything is read from the connection.
subscribe('net.server.socket', (message) => {
  try {
    const { socket } = message as { socket: Socket };
    // Not a connection of the network.
    if (!socket.localAddress) return;
    const end = whoVisits(socket);
    // Who has hung up already wants no answer, but may have sent an order, and nobody can tell who it was.
    if (end === 'other-user' || end === 'nobody') socket.destroy();
    if (besides.has(socket)) Object.defineProperties(socket, AS_AT_ITS_OWN);
    if (end !== 'other-user' || hasTold) return;
    hasTold = true;
    writeSync(2, NOTICE);
  } catch {
    // Without a table nobody can tell, and the output may be closed.
  }
});

/** Some only look whether a port is free, and need it for the next look at once. */
const STAYS_AFTER_MS = 200;

/**
 * Browsers look for "localhost" at the computer's other address first: whoever takes the port there gets what is
 * meant for the server. So it has that, too.
 */
function listenBeside(server: Server): void {
  const place = server.address();
  if (!place || typeof place === 'string' || !/^(127\.0\.0\.1|0\.0\.0\.0)$/.test(place.address))
    return;
  const other = createServerBeside(server);
  // The event "close" waits for all who are still connected; another server may have the port before.
  const handle = Reflect.get(server, '_handle');
  const { close } = handle;
  handle.close = (...words: unknown[]) => {
    other.close();
    return close.apply(handle, words);
  };
  other
    .on('connection', (socket) => besides.add(socket))
    // There may be no such address, or another server of the app's own.
    .on('error', () => {})
    .once('listening', () => {
      if (Reflect.get(server, '_handle') !== handle) other.close();
    })
    .listen({ host: '::1', port: place.port, exclusive: true })
    .unref();
}

subscribe('tracing:net.server.listen:asyncEnd', (message) => {
  const { server } = message as { server: Server };
  const listen = () => {
    try {
      listenBeside(server);
    } catch {
      // The app may have fewer rights than others.
    }
  };
  setTimeout(listen, STAYS_AFTER_MS).unref();
});
