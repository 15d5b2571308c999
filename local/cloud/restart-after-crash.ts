import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { quoteForShell } from '../../base/common/quote-for-shell';

/** Its first words are those of standard input, output and errors. */
const FIRST_SOCKET = 3;

/** By this code a service ends that doesn't start, though applications wait for it. */
export const RETRY_EXIT_CODE = 75;

/**
 * Hears its service end by the pipe that the system closes then. How that is started stands in the environment:
 * whoever ends all processes with the service's name in their command line leaves this one.
 */
const SERVICE = 'VOSTREL_KEPT_SERVICE';
const KEEPER = `service=$${SERVICE}; unset ${SERVICE}; read -r farewell; sleep 1
while eval "$service"; [ $? = ${RETRY_EXIT_CODE} ]; do :; done`;

/** Applications ask every two seconds. */
const NEXT_TRY_MS = 3000;

/** Those that a keeper has handed on; without one there are none. */
export const getInheritedSockets = (count: number): number[] | undefined =>
  count > 0 ? Array.from({ length: count }, (_, place) => FIRST_SOCKET + place) : undefined;

const fileOf = (server: Server): number =>
  (server as unknown as { _handle: { fd: number } })._handle.fd;

/**
 * Holds the sockets of a service that may crash, and starts it again on them. In the moment between, any
 * user of this computer could take the port, and would hear what applications and browsers go on sending,
 * their tokens as well. So these wait instead. Answers how to let go.
 */
export function restartAfterCrash(servers: Server[], command: (sockets: number) => string[]) {
  const keeper = spawn('/bin/sh', ['-c', KEEPER, 'keeper'], {
    env: { ...process.env, [SERVICE]: command(servers.length).map(quoteForShell).join(' ') },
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

/**
 * For the time until a service that didn't start is tried again: whoever asks hears at once that it is away.
 * Answers whether an application was among them.
 */
export async function refuseConnections(sockets: number[]): Promise<boolean> {
  let isAwaited = false;
  for (const fd of sockets) {
    createServer((socket) => {
      socket.on('error', () => {});
      socket.once('data', (request) => {
        isAwaited ||= request.toString('latin1').startsWith('GET /lease');
        socket.destroy();
      });
    })
      // The failed start may have closed it.
      .on('error', () => {})
      .listen({ fd });
  }
  await wait(NEXT_TRY_MS);
  return isAwaited;
}
