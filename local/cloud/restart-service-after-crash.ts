import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { quoteForShell } from '../../base/common/quote-for-shell';

/** The first file descriptor after standard input, output and error. */
const FIRST_SOCKET = 3;

/**
 * The exit code of a service that couldn't start, but should be started again because applications are waiting for it.
 */
export const RETRY_EXIT_CODE = 75;

/**
 * The start command is passed in this environment variable, not as an argument. Otherwise, `pkill -f` with the
 * service's name would also end the shell.
 */
const COMMAND_VARIABLE = 'VOSTREL_KEPT_SERVICE';
const KEEPER_SCRIPT = `service=$${COMMAND_VARIABLE}; unset ${COMMAND_VARIABLE}; read -r farewell; sleep 1
while eval "$service"; [ $? = ${RETRY_EXIT_CODE} ]; do :; done`;

/**
 * Must be longer than two seconds, the interval at which applications try to connect, so that each of them tries at
 * least once during this time.
 */
const RETRY_DELAY_MS = 3000;

/** Returns the file descriptors of inherited sockets, or undefined if there are none. */
export const getInheritedSocketDescriptors = (socketCount: number): number[] | undefined =>
  socketCount > 0
    ? Array.from({ length: socketCount }, (_, index) => FIRST_SOCKET + index)
    : undefined;

const fileDescriptorOf = (server: Server): number =>
  (server as unknown as { _handle: { fd: number } })._handle.fd;

/**
 * Starts a shell that keeps the service's port open, and restarts the service after a crash. Otherwise, another user of
 * this computer could take the port in between, and receive requests with access tokens. Returns a function that ends
 * the shell.
 */
export function startCrashWatchdog(
  listeningServers: Server[],
  createRestartCommand: (inheritedSocketCount: number) => string[],
) {
  const keeper = spawn('/bin/sh', ['-c', KEEPER_SCRIPT, 'keeper'], {
    env: {
      ...process.env,
      [COMMAND_VARIABLE]: createRestartCommand(listeningServers.length)
        .map(quoteForShell)
        .join(' '),
    },
    stdio: ['pipe', 'inherit', 'inherit', ...listeningServers.map(fileDescriptorOf)],
    detached: true,
  });
  const ended = once(keeper, 'exit').catch((error) => {
    console.error('[cloud] The port will not be kept open if the service crashes:', error);
  });
  keeper.unref();
  return async () => {
    keeper.kill('SIGKILL');
    await ended;
  };
}

/**
 * Called after the service has failed to start. Returns whether an application is trying to connect to it: listens on
 * the service's port for a few seconds, and waits for a request to `/lease`.
 */
export async function waitForApplicationConnectionAttempt(
  listeningSocketDescriptors: number[],
): Promise<boolean> {
  let hasApplicationTried = false;
  for (const fd of listeningSocketDescriptors) {
    createServer((socket) => {
      socket.on('error', () => {});
      socket.once('data', (request) => {
        hasApplicationTried ||= request.toString('latin1').startsWith('GET /lease');
        socket.destroy();
      });
    })
      // Ignores errors, because the failed start may have closed the socket.
      .on('error', () => {})
      .listen({ fd });
  }
  await wait(RETRY_DELAY_MS);
  return hasApplicationTried;
}
