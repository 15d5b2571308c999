import type { WebSocket } from 'ws';

/** A connection that died without being closed is noticed after twice this time at most. */
const PING_EVERY_MS = 8000;

/** Ends the connection when nothing is heard from the other side. */
export function closeIfUnresponsive(socket: WebSocket): void {
  let isHeard = true;
  const pings = setInterval(() => {
    if (!isHeard) socket.terminate();
    isHeard = false;
    if (socket.readyState === socket.OPEN) socket.ping();
  }, PING_EVERY_MS);
  const hear = () => {
    isHeard = true;
  };
  socket.on('pong', hear);
  socket.on('message', hear);
  socket.on('close', () => clearInterval(pings));
}
