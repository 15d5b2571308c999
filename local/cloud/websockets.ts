import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import type { CloudServiceModule } from './service-module';

export const refuseWebsocket = (socket: Duplex, status: string) =>
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);

/** The beginning of an HTTP message, with headers as Node.js lists them in `rawHeaders`. */
export const formatHttpHead = (firstLine: string, headers: readonly string[]): string =>
  `${firstLine}\r\n${headers.map((text, place) => text + (place % 2 ? '\r\n' : ': ')).join('')}\r\n`;

interface WebsocketDoor {
  isRefused?(request: IncomingMessage): boolean;
  /** True for what belongs to a published app. */
  takeFirst?(request: IncomingMessage, socket: Duplex, head: Buffer): boolean;
}

/** Brings each websocket to its area. Whatever a request holds, it ends nothing but itself. */
export function handleWebsockets(
  server: Server,
  areas: CloudServiceModule[],
  { isRefused, takeFirst }: WebsocketDoor = {},
): void {
  const takers = new Map(areas.flatMap((area) => Object.entries(area.websockets ?? {})));
  server.on('upgrade', async (request, socket, head) => {
    socket.on('error', () => socket.destroy());
    if (request.headers.upgrade?.toLowerCase() === 'h2c') {
      // Some clients offer HTTP/2 with ordinary requests. Without the offer, the server handles them as usual.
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
      // A client can ask for what is no address, and parsing it would throw.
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
