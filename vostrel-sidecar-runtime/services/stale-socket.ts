import { lstat, unlink } from 'node:fs/promises';
import { connect } from 'node:net';
import { TIMED_OUT_PREFIX } from './sidecar-failure-messages';

const PROBE_TIMEOUT_MS = 250;

/** Returns "active" if a process accepts connections on the socket, and the connection error otherwise. */
export function probeUnixSocket(socketPath: string): Promise<'active' | NodeJS.ErrnoException> {
  return new Promise((resolve) => {
    const socket = connect(socketPath);
    const settle = (result: 'active' | NodeJS.ErrnoException) => {
      clearTimeout(timer);
      socket.destroy();
      resolve(result);
    };
    const timer = setTimeout(() => {
      const error = new Error(`${TIMED_OUT_PREFIX} probing sidecar socket`);
      settle(Object.assign(error, { code: 'ETIMEDOUT' }));
    }, PROBE_TIMEOUT_MS);
    socket.once('connect', () => settle('active'));
    socket.on('error', settle);
  });
}

/**
 * Deletes the socket file that an earlier process has left behind. Throws an error if the socket is in use, or if the
 * file isn't a socket.
 */
export async function removeStaleUnixSocket(socketPath: string): Promise<void> {
  if (!socketPath || process.platform === 'win32') return;
  const entry = await lstat(socketPath).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  if (!entry) return;
  if (!entry.isSocket()) {
    throw new Error(`Refusing to remove non-socket sidecar path: ${socketPath}`);
  }
  const result = await probeUnixSocket(socketPath);
  if (result === 'active') throw new Error(`Sidecar socket is already in use: ${socketPath}`);
  if (result.code !== 'ECONNREFUSED' && result.code !== 'ENOENT') throw result;
  await unlink(socketPath);
}
