import { createHash, randomUUID } from 'node:crypto';
import { linkSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { findOrCreatePrivateFolderIn } from '../../../base/node/private-file';

export interface SocketLockResult {
  /** The path of the socket at which other processes can connect to the process that holds the lock. */
  address: string;
  /** The listening server if this process got the lock; null if another process has it or is about to get it. */
  server: Server | null;
}

const isWindows = process.platform === 'win32';

/**
 * Returns the folder for the sockets. It doesn't depend on environment variables, so that all sessions of the user
 * share it.
 */
const privateFolder = () => findOrCreatePrivateFolderIn('/tmp', `vostrel-${process.getuid?.()}`);

export function isSocketListening(socketPath: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(socketPath);
    socket.once('connect', () => {
      socket.destroy();
      resolve(true);
    });
    // `ECONNREFUSED` and `ENOENT` mean that no process is listening. Other errors, such as a missing permission, come
    // from a socket that is in use.
    socket.once('error', ({ code }: NodeJS.ErrnoException) =>
      resolve(code !== 'ECONNREFUSED' && code !== 'ENOENT'),
    );
  });
}

async function listen(address: string, onConnection: (socket: Socket) => void): Promise<Server> {
  const server = createServer(onConnection);
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, resolve);
  });
  // Lets the process end while the server is still listening.
  return server.unref();
}

/** Returns the name of the lock for a file or folder. */
export const getLockNameForPath = (path: string): string =>
  createHash('sha256').update(path).digest('hex').slice(0, 32);

/**
 * Tries once to get the lock. A process holds it by listening on a socket, which the operating system closes when the
 * process ends. `name` must be short, and consist of letters and digits.
 */
export async function tryToAcquireSocketLock(
  lockName: string,
  onConnectionFromOtherProcess: (socket: Socket) => void,
): Promise<SocketLockResult> {
  if (isWindows) return claimPipe(`\\\\.\\pipe\\vostrel-${lockName}`, onConnectionFromOtherProcess);

  const folder = privateFolder();
  const address = join(folder, lockName);
  if (await isSocketListening(address)) return { address, server: null };
  // Only one process at a time may replace the socket file. Otherwise, two processes could delete each other's new
  // socket.
  const gate = await enterGate(join(folder, `gate-${lockName}`));
  if (!gate) return { address, server: null };
  try {
    // Checks again, because another process may have acquired the lock since the first check.
    if (await isSocketListening(address)) return { address, server: null };
    // Deletes the socket's file if a process has left it behind.
    rmSync(address, { force: true });
    return { address, server: await listen(address, onConnectionFromOtherProcess) };
  } finally {
    gate.close();
  }
}

/** Waits for the lock with this name, and holds it while `work` runs. */
export async function runWithInterProcessLock<Result>(
  lockName: string,
  action: () => Promise<Result>,
): Promise<Result> {
  for (;;) {
    const { server } = await tryToAcquireSocketLock(lockName, (socket) => socket.destroy());
    if (!server) {
      await delay(50);
      continue;
    }
    try {
      return await action();
    } finally {
      server.close();
    }
  }
}

/**
 * Each process creates a numbered socket in `folder`. The process with the highest number holds the lock until it
 * closes its socket.
 */
async function enterGate(folder: string): Promise<Server | null> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const listNumbers = () =>
    readdirSync(folder)
      .map(Number)
      .filter(Number.isInteger)
      .sort((a, b) => a - b);
  const getPath = (number: number) => join(folder, String(number));

  // Creates the socket under a temporary name and links it to its final name later, so that the final file accepts
  // connections as soon as it exists.
  const ownSocket = join(folder, `new-${randomUUID().slice(0, 8)}`);
  const gate = await listen(ownSocket, (socket) => socket.destroy());
  let hasGate = false;
  try {
    for (;;) {
      const lastNumber = listNumbers().at(-1) ?? 0;
      const isGateTaken = lastNumber > 0 && (await isSocketListening(getPath(lastNumber)));
      if (isGateTaken) return null;
      const ownNumber = lastNumber + 1;
      try {
        linkSync(ownSocket, getPath(ownNumber));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
        throw error;
      }
      // Lists the sockets again: if another process has created one with a higher number in the meantime, this process
      // must start over.
      const numbers = listNumbers();
      if (numbers.at(-1) === ownNumber) {
        for (const earlierNumber of numbers.slice(0, -1)) {
          rmSync(getPath(earlierNumber), { force: true });
        }
        hasGate = true;
        return gate;
      }
      rmSync(getPath(ownNumber), { force: true });
    }
  } finally {
    rmSync(ownSocket, { force: true });
    if (!hasGate) gate.close();
  }
}

/**
 * Tries to get the lock on Windows by creating a named pipe. Windows lets only one process create it, and deletes it
 * when that process ends.
 */
async function claimPipe(
  address: string,
  onConnection: (socket: Socket) => void,
): Promise<SocketLockResult> {
  try {
    return { address, server: await listen(address, onConnection) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return { address, server: null };
  }
}
