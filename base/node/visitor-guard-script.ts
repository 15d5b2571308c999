/**
 * This script is loaded into every Node.js process of the servers that the application starts. So it must never throw
 * an error, block the process or keep it running. The build adds code that catches errors while the script is being
 * loaded.
 */
import { subscribe } from 'node:diagnostics_channel';
import { closeSync, openSync, readSync, writeSync } from 'node:fs';
import type { Server, Socket } from 'node:net';
import { setTimeout } from 'node:timers';
import { createServerForAdditionalAddress } from './additional-server';
import {
  CONNECTION_TABLES,
  createSearchForConnectionOwner,
  type PeerOwner,
} from './system/connection-table';

const NOTICE = `
Vostrel blocked a connection from another user account on this computer, because servers that Vostrel starts accept only connections from your own account.
To allow such connections, for example from a reverse proxy, start this server in a terminal instead.
`;

let hasPrintedNotice = false;

/**
 * Returns whether the client has reset the connection. Data that the client sent before the reset can still be read,
 * but the user to which the client belongs can no longer be determined.
 */
const isReset = (socket: Socket) => Reflect.get(socket, '_handle').getpeername({}) !== 0;

/**
 * The buffer for reading connection tables. The system returns only whole rows if the buffer is at least as large as a
 * memory page.
 */
const tableBuffer = Buffer.alloc(65_536);

/**
 * Reads a connection table piece by piece, and stops at the row of the connection. A table can have thousands of rows,
 * and the client has to wait until the search has ended.
 */
function searchTable(path: string, findOwner: (table: string) => PeerOwner): PeerOwner {
  const file = openSync(path, 'r');
  try {
    for (;;) {
      const length = readSync(file, tableBuffer, 0, tableBuffer.length, null);
      if (length === 0) return 'away';
      const end = findOwner(tableBuffer.toString('latin1', 0, length));
      if (end !== 'away') return end;
    }
  } finally {
    closeSync(file);
  }
}

function findClientOwner(socket: Socket): PeerOwner {
  const findOwner = createSearchForConnectionOwner(socket, process.getuid?.());
  // Reads each table twice, because a row can be missed if the table changes while it is being read.
  for (const path of [...CONNECTION_TABLES, ...CONNECTION_TABLES]) {
    const end = searchTable(path, findOwner);
    if (end !== 'away') return end;
  }
  return isReset(socket) ? 'nobody' : 'away';
}

/** The connections to the additional server that `listenOnIpv6` creates. */
const additionalConnections = new WeakSet<Socket>();

/** Replaces the client address of connections over IPv6, because some apps accept only requests from 127.0.0.1. */
const LOCAL_CLIENT_ADDRESS = {
  remoteAddress: { value: '127.0.0.1' },
  remoteFamily: { value: 'IPv4' },
};

// Checks each new connection. Node.js publishes `net.server.socket` before it reads anything from the connection.
subscribe('net.server.socket', (message) => {
  try {
    const { socket } = message as { socket: Socket };
    // Connections to a Unix socket have no address. They are accepted, because they can't come from the network.
    if (!socket.localAddress) return;
    const end = findClientOwner(socket);
    // If the client has already disconnected, its owner is reported as "nobody". Refuses such a client, too, because it
    // may belong to another user, and its request could still change something.
    if (end === 'other-user' || end === 'nobody') socket.destroy();
    if (additionalConnections.has(socket)) Object.defineProperties(socket, LOCAL_CLIENT_ADDRESS);
    if (end !== 'other-user' || hasPrintedNotice) return;
    hasPrintedNotice = true;
    writeSync(2, NOTICE);
  } catch {
    // Accepts the connection if the check can't be carried out, for example because the system has no connection
    // tables. Otherwise, the server would refuse even the current user.
  }
});

/**
 * How long an app must have been listening before its port is also opened for IPv6. Some programs listen only for a
 * moment, to check whether a port is free.
 */
const ADDITIONAL_SERVER_DELAY_MS = 200;

/**
 * Makes a server that listens on 127.0.0.1 also available at the IPv6 address ::1. Browsers try that address first
 * for "localhost", so another program that takes the port there would receive the server's requests.
 */
function listenOnIpv6(server: Server): void {
  const address = server.address();
  if (
    !address ||
    typeof address === 'string' ||
    !/^(127\.0\.0\.1|0\.0\.0\.0)$/.test(address.address)
  )
    return;
  const additionalServer = createServerForAdditionalAddress(server);
  // Normally, the IPv6 port stays in use until all clients have disconnected. Replaces the handle's `close` method to
  // free the port at once.
  const handle = Reflect.get(server, '_handle');
  const { close } = handle;
  handle.close = (...parameters: unknown[]) => {
    additionalServer.close();
    return close.apply(handle, parameters);
  };
  additionalServer
    .on('connection', (socket) => additionalConnections.add(socket))
    // Ignores the error, because the computer may have no IPv6 address, or another server may already use the port.
    .on('error', () => {})
    .once('listening', () => {
      // If the original server was closed before the additional server was listening, closes the additional server as
      // well.
      if (Reflect.get(server, '_handle') !== handle) additionalServer.close();
    })
    .listen({ host: '::1', port: address.port, exclusive: true })
    .unref();
}

subscribe('tracing:net.server.listen:asyncEnd', (message) => {
  const { server } = message as { server: Server };
  const listen = () => {
    try {
      listenOnIpv6(server);
    } catch {
      // Ignore the error: without IPv6, the app is still available at 127.0.0.1.
    }
  };
  setTimeout(listen, ADDITIONAL_SERVER_DELAY_MS).unref();
});
