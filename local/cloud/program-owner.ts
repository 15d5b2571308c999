import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { succeeds } from '../../base/common/succeeds';
import type { PeerOwner } from '../../base/node/system/connection-table';
import { createPreviewProcessManager } from '../../base/node/system/create-operating-system';
import type { PreviewListener } from '../../base/node/system/operating-system';
import { findUserAtOtherEnd } from '../../base/node/system/peer-owner';

/** How long a busy program may take to accept a connection. */
const ACCEPTED_WITHIN_MS = 1000;
const LOOK_EVERY_MS = 5;
const LONGEST_PAUSE_MS = 100;

const system = createPreviewProcessManager();

/** Lists the programs that receive connections to 127.0.0.1 on a port. */
async function findListeners(port: number): Promise<PreviewListener[]> {
  const listeners = await system.previewListeners(port);
  return listeners.filter(({ address }) => !address.includes(':') || /^[0:]+$/.test(address));
}

/** Returns whether every process that listens on the port is the given one or was started by it. */
async function ownsPort(pid: number, port: number): Promise<boolean> {
  const listeners = await findListeners(port).catch(() => []);
  return listeners.length > 0 && system.ownsListeners(pid, listeners);
}

/**
 * Waits until a program accepts the connection, and returns which user owns that program. Returns null if no program
 * accepts the connection in time, or if the connection is closed.
 */
async function waitForPeerOwner(
  socket: Socket,
  patienceMs: number,
  pid?: number,
): Promise<PeerOwner | null> {
  const deadline = performance.now() + patienceMs;
  let pauseMs = LOOK_EVERY_MS;
  for (;;) {
    const owner = await findUserAtOtherEnd(socket);
    // `nobody` means that no program has accepted the connection yet. `away` means that the system doesn't list the
    // other end of the connection.
    const isOwnerKnown = owner !== 'nobody' && owner !== 'away';
    if (isOwnerKnown) return owner;

    await wait(pauseMs);
    pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS);
    if (socket.destroyed || performance.now() > deadline) return null;
    // `away` means that the system doesn't list the other end of the connection. This would also be the case for a
    // closed connection, but the line above has checked that the connection is still open.
    if (owner === 'away') return owner;

    // Servers that run in Bun accept a connection only after they have received data. Until then, the connection has no
    // owner. Therefore also checks whether the expected process listens on the port.
    const isExpectedProgram = pid !== undefined && (await ownsPort(pid, Number(socket.remotePort)));
    if (isExpectedProgram) return 'self';
  }
}

/** Returns which user owns the program that listens on a port. Returns null if no program accepts connections there. */
async function findListenerOwner(
  port: number,
  pid?: number,
  signal?: AbortSignal,
): Promise<PeerOwner | null> {
  if (signal?.aborted) return null;
  const socket = connect({ port, host: '127.0.0.1' }).on('error', () => {});
  try {
    const isConnected = await succeeds(once(socket, 'connect', { signal }));
    return isConnected ? await waitForPeerOwner(socket, ACCEPTED_WITHIN_MS, pid) : null;
  } finally {
    socket.destroy();
  }
}

/**
 * Returns whether the program that listens on a port can be trusted. This is the case if the program belongs to the
 * user or to root, or was started by the given process. Returns null if no program accepts connections.
 */
export async function isProgramOnPortTrusted(
  port: number,
  { pid, signal }: { pid?: number; signal?: AbortSignal } = {},
): Promise<boolean | null> {
  const owner = await findListenerOwner(port, pid, signal);
  return owner && isTrustedOwner(owner, port, pid);
}

async function isTrustedOwner(owner: PeerOwner, port: number, pid?: number): Promise<boolean> {
  // `away` means that the system doesn't list the other end of the connection, for example because the program there
  // runs in a container. Such a connection is allowed, because only root can forward a port to a container, and root is
  // trusted.
  if (owner === 'self' || owner === 'away') return true;
  if (owner === 'unknown') {
    const listeners = await findListeners(port).catch(() => null);
    // Some operating systems report process IDs only for the user's own programs, so a listener with an ID belongs to
    // the user.
    return listeners?.some((listener) => listener.pid > 0) ?? true;
  }
  return pid !== undefined && ownsPort(pid, port);
}

/**
 * Connects to a program of the current user. If another user's program has taken over the port, throws an error before
 * any data is sent. Skips this check if the operating system can't tell who owns a connection.
 */
export async function connectToProgramOfCurrentUser(port: number, pid?: number): Promise<Socket> {
  const socket = connect({ port, host: '127.0.0.1', noDelay: true });
  await once(socket, 'connect');
  const ignoreError = () => {};
  socket.on('error', ignoreError);
  const owner = await waitForPeerOwner(socket, Number.POSITIVE_INFINITY, pid);
  const isTrusted =
    owner === 'unknown' || (owner !== null && (await isTrustedOwner(owner, port, pid)));
  if (isTrusted) return socket.off('error', ignoreError);
  socket.destroy();
  throw new Error('The app is no longer running.');
}
