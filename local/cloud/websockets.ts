import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import type { CloudServiceModule } from './service-module';

export const refuseWebsocket = (socket: Duplex, status: string) =>
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);

/** Returns the beginning of an HTTP message. The headers have the format of `rawHeaders` in Node.js. */
export const formatHttpHead = (firstLine: string, headers: readonly string[]): string =>
  `${firstLine}\r\n${headers.map((text, place) => text + (place % 2 ? '\r\n' : ': ')).join('')}\r\n`;

interface WebsocketDoor {
  isRefused?(request: IncomingMessage): boolean;
  /** Handles the request if it belongs to a published app. Returns whether it does. */
  takeFirst?(request: IncomingMessage, socket: Duplex, head: Buffer): boolean;
}

/**
 * Passes each websocket request to the part of the service that handles its path. An invalid request closes only its
 * own connection.
 */
export function handleWebsockets(
  server: Server,
  modules: CloudServiceModule[],
  { isRefused, takeFirst }: WebsocketDoor = {},
): void {
  const takers = new Map(modules.flatMap((area) => Object.entries(area.websockets ?? {})));
  server.on('upgrade', async (request, socket, head) => {
    socket.on('error', () => socket.destroy());
    if (request.headers.upgrade?.toLowerCase() === 'h2c') {
      // This client only offers to switch to HTTP/2. Removes the offer, so that the server handles the request as
      // usual.
      const { method, url, rawHeaders } = request;
      const headers = rawHeaders.filter(
        (_, place) => !/^upgrade$/i.test(rawHeaders[place & ~1] ?? ''),
      );
      const start = formatHttpHead(`${method} ${url} HTTP/1.1`, headers);
      socket.unshift(Buffer.concat([Buffer.from(start, 'latin1'), head]));
      server.emit('connection', socket);
      return;
    }
    try {
      if (takeFirst?.(request, socket, head)) return;
      // Takes the path without parsing the address, which throws an error if the address is invalid.
      const [path = ''] = (request.url ?? '').split('?', 1);
      const take = takers.get(path);
      if (isRefused?.(request)) refuseWebsocket(socket, '403 Forbidden');
      else if (take) await take(request, socket, head);
      else refuseWebsocket(socket, '404 Not Found');
    } catch (error) {
      console.error('[cloud] A websocket could not be opened:', error);
      socket.destroy();
    }
  });
}
