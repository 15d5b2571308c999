import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { succeeds } from '../../base/common/succeeds';
import type { PeerOwner } from '../../base/node/system/connection-table';
import { createProcessFunctions } from '../../base/node/system/create-operating-system';
import type { PreviewListener } from '../../base/node/system/operating-system';
import { findPeerOwner } from '../../base/node/system/peer-owner';

/** For a program that listens, but is busy. */
const ACCEPTED_WITHIN_MS = 1000;
const LOOK_EVERY_MS = 5;
const LONGEST_PAUSE_MS = 100;

const system = createProcessFunctions();

/** Lists who listens where a connection to 127.0.0.1 arrives. */
async function findListeners(port: number): Promise<PreviewListener[]> {
  const listeners = await system.previewListeners(port);
  return listeners.filter(({ address }) => !address.includes(':') || /^[0:]+$/.test(address));
}

/** Whether only the process, or others that it has started, listen on the port. */
async function ownsPort(pid: number, port: number): Promise<boolean> {
  const listeners = await findListeners(port).catch(() => []);
  return listeners.length > 0 && system.ownsListeners(pid, listeners);
}

/** Returns null if nobody accepts the connection in time, or if it is closed. */
async function whoTook(
  socket: Socket,
  patienceMs: number,
  pid?: number,
): Promise<PeerOwner | null> {
  const deadline = performance.now() + patienceMs;
  for (let pause = LOOK_EVERY_MS; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
    const end = await findPeerOwner(socket);
    if (end !== 'nobody' && end !== 'away') return end;
    // A closed connection is missing from the table, too.
    await wait(pause);
    if (socket.destroyed || performance.now() > deadline) return null;
    if (end === 'away') return end;
    // Bun accepts a connection only with its first data, or after a second.
    if (pid && (await ownsPort(pid, Number(socket.remotePort)))) return 'self';
  }
}

/** Null while nobody takes connections there. */
async function whoAnswers(
  port: number,
  pid?: number,
  signal?: AbortSignal,
): Promise<PeerOwner | null> {
  if (signal?.aborted) return null;
  const socket = connect({ port, host: '127.0.0.1' }).on('error', () => {});
  try {
    if (!(await succeeds(once(socket, 'connect', { signal })))) return null;
    return await whoTook(socket, ACCEPTED_WITHIN_MS, pid);
  } finally {
    socket.destroy();
  }
}

/**
 * Whether those who answer on this port of the computer are the user's own, or root's, or started by the
 * process. Null while nobody answers.
 */
export async function isOwnProgram(
  port: number,
  { pid, signal }: { pid?: number; signal?: AbortSignal } = {},
): Promise<boolean | null> {
  const end = await whoAnswers(port, pid, signal);
  return end && isOwn(end, port, pid);
}

async function isOwn(end: PeerOwner, port: number, pid?: number): Promise<boolean> {
  // Only root can have led the port to where the table does not reach, as for a container.
  if (end === 'self' || end === 'away') return true;
  // Other systems hide the programs of other users. If they show nothing at all, the owner can't be known.
  if (end === 'unknown') {
    const listeners = await findListeners(port).catch(() => null);
    return listeners?.some((listener) => listener.pid > 0) ?? true;
  }
  // What root has started may go on as somebody else.
  return pid !== undefined && ownsPort(pid, port);
}

/**
 * A connection to a program that was the user's own when it started. It may have ended just now, and somebody
 * else have its port: he gets nothing. Where the system has no table, to ask anew each time would take too long.
 */
export async function connectToOwnProgram(port: number, pid?: number): Promise<Socket> {
  const socket = connect({ port, host: '127.0.0.1', noDelay: true });
  await once(socket, 'connect');
  const cut = () => {};
  socket.on('error', cut);
  const end = await whoTook(socket, Number.POSITIVE_INFINITY, pid);
  if (end === 'unknown' || (end && (await isOwn(end, port, pid)))) return socket.off('error', cut);
  socket.destroy();
  throw new Error('The app has ended.');
}
