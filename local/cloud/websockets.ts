import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import type { CloudServiceModule } from './service-module';

export const refuseWebsocket = (socket: Duplex, status: string) =>
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);

/** Returns the beginning of an HTTP message. The headers have the format of `rawHeaders` in Node.js. */
export function formatHttpHead(firstLine: string, rawHeaders: readonly string[]): string {
  const lines = [firstLine];
  // In `rawHeaders`, each header name is followed by its value.
  for (let index = 0; index < rawHeaders.length; index += 2) {
    lines.push(`${rawHeaders[index]}: ${rawHeaders[index + 1]}`);
  }
  return `${lines.join('\r\n')}\r\n\r\n`;
}

/** Removes the `Upgrade` header, so that the request is treated like an ordinary one. */
function handleWithoutUpgrade(
  server: Server,
  { method, url, rawHeaders }: IncomingMessage,
  socket: Duplex,
  head: Buffer,
): void {
  const headers: string[] = [];
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const [name = '', value = ''] = rawHeaders.slice(index, index + 2);
    if (name.toLowerCase() !== 'upgrade') headers.push(name, value);
  }
  const start = formatHttpHead(`${method} ${url} HTTP/1.1`, headers);
  // Puts the rewritten request back into the socket, so that the HTTP server reads it instead of the original one.
  socket.unshift(Buffer.concat([Buffer.from(start, 'latin1'), head]));
  server.emit('connection', socket);
}

interface WebsocketOptions {
  isRefused?(request: IncomingMessage): boolean;
  /** Handles the request if it belongs to a published app. Returns whether it does. */
  handleAppRequest?(request: IncomingMessage, socket: Duplex, head: Buffer): boolean;
}

/**
 * Passes each websocket request to the part of the service that handles its path. An invalid request closes only its
 * own connection.
 */
export function handleWebsockets(
  server: Server,
  modules: CloudServiceModule[],
  { isRefused, handleAppRequest }: WebsocketOptions = {},
): void {
  const handlers = new Map(modules.flatMap((module) => Object.entries(module.websockets ?? {})));
  server.on('upgrade', async (request, socket, head) => {
    socket.on('error', () => socket.destroy());
    const isHttp2Offer = request.headers.upgrade?.toLowerCase() === 'h2c';
    if (isHttp2Offer) {
      handleWithoutUpgrade(server, request, socket, head);
      return;
    }
    try {
      if (handleAppRequest?.(request, socket, head)) return;
      // Cuts off the query without parsing the address, because the parser would throw an error if the address is
      // invalid.
      const [path = ''] = (request.url ?? '').split('?', 1);
      const handle = handlers.get(path);
      if (isRefused?.(request)) refuseWebsocket(socket, '403 Forbidden');
      else if (handle) await handle(request, socket, head);
      else refuseWebsocket(socket, '404 Not Found');
    } catch (error) {
      console.error('[cloud] A websocket could not be opened:', error);
      socket.destroy();
    }
  });
}
