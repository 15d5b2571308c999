import type { WebSocket } from 'ws';

/** The interval between pings. A broken connection is detected after at most twice this time. */
const PING_EVERY_MS = 8000;

/** Closes the connection if the other side stops responding. */
export function closeIfUnresponsive(socket: WebSocket): void {
  let hasResponded = true;
  const pings = setInterval(() => {
    if (!hasResponded) socket.terminate();
    hasResponded = false;
    if (socket.readyState === socket.OPEN) socket.ping();
  }, PING_EVERY_MS);
  const noteResponse = () => {
    hasResponded = true;
  };
  socket.on('pong', noteResponse);
  socket.on('message', noteResponse);
  socket.on('close', () => clearInterval(pings));
}
