import { once } from 'node:events';
import { createServer } from 'node:net';

/**
 * Below those that systems give to whoever asks for any port, as programs do all the time, and those that a
 * cloud service wants back after a restart.
 */
const FIRST = 11_000;
const COUNT = 10_000;
let last = Math.floor(Math.random() * COUNT);

/** For a program that is told its port before it starts: nobody else gets it by chance until then. */
export async function freePort(): Promise<number> {
  last = (last + 1) % COUNT;
  const port = FIRST + last;
  const server = createServer();
  try {
    await once(server.listen(port, '127.0.0.1'), 'listening');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return freePort();
  }
  server.close();
  await once(server, 'close');
  return port;
}
