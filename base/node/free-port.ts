import { once } from 'node:events';
import { createServer } from 'node:net';

/**
 * The first port of the range from which ports are chosen. The range ends below the ports that operating systems assign
 * automatically, and below those that local cloud services use, to avoid conflicts.
 */
const FIRST_PORT = 11_000;
const PORT_COUNT = 10_000;
let lastOffset = Math.floor(Math.random() * PORT_COUNT);

/**
 * Finds a free port for a program that has to know its port before it starts. Another program is unlikely to take the
 * port in the meantime, because it is outside the range from which operating systems assign ports automatically.
 */
export async function findFreePort(): Promise<number> {
  lastOffset = (lastOffset + 1) % PORT_COUNT;
  const port = FIRST_PORT + lastOffset;
  const server = createServer();
  try {
    await once(server.listen(port, '127.0.0.1'), 'listening');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return findFreePort();
  }
  server.close();
  await once(server, 'close');
  return port;
}
