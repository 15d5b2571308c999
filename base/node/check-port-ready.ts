import { once } from 'node:events';
import { connect } from 'node:net';
import { succeeds } from '../common/succeeds';

/** Returns whether a server accepts connections at this host and port. */
export async function checkPortReady(
  port: number,
  host: string,
  signal: AbortSignal,
): Promise<boolean> {
  if (signal.aborted) return false;
  const socket = connect({ port, host }).on('error', () => {});
  const isReady = await succeeds(once(socket, 'connect', { signal }));
  socket.destroy();
  return isReady;
}
