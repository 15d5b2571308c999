import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Server } from 'node:net';

/** Its first words are those of standard input, output and errors. */
const FIRST_SOCKET = 3;

/** Hears its service end by the pipe that the system closes then. */
const KEEPER = 'read -r farewell; sleep 1; exec "$@"';

/** Those that a keeper has handed on; without one there are none. */
export const inheritedSockets = (count: number): number[] | undefined =>
  count > 0 ? Array.from({ length: count }, (_, place) => FIRST_SOCKET + place) : undefined;

const fileOf = (server: Server): number =>
  (server as unknown as { _handle: { fd: number } })._handle.fd;

/**
 * Holds the sockets of a service that may crash, and starts it again on them. In the moment between, any
 * user of this computer could take the port, and would hear what applications and browsers go on sending,
 * their tokens as well. So these wait instead. Answers how to let go.
 */
export function keepPort(servers: Server[], command: (sockets: number) => string[]) {
  const keeper = spawn('/bin/sh', ['-c', KEEPER, 'keeper', ...command(servers.length)], {
    stdio: ['pipe', 'inherit', 'inherit', ...servers.map(fileOf)],
    detached: true,
  });
  const ended = once(keeper, 'exit').catch((error) => {
    console.error('[cloud] Nobody holds the port if the service crashes:', error);
  });
  keeper.unref();
  return async () => {
    keeper.kill('SIGKILL');
    await ended;
  };
}
