import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { succeeds } from '../../base/common/succeeds';
import { type OtherEnd, otherEnd } from '../../base/node/system/other-end';
import { createOwnSystem } from '../../base/node/system/own-system';

/** For a program that listens, but is busy. */
const ACCEPTED_WITHIN_MS = 1000;
const LOOK_EVERY_MS = 5;

const system = createOwnSystem();

/** Null while nobody takes connections there. */
async function whoAnswers(port: number, signal?: AbortSignal): Promise<OtherEnd | null> {
  if (signal?.aborted) return null;
  const socket = connect({ port, host: '127.0.0.1' }).on('error', () => {});
  try {
    if (!(await succeeds(once(socket, 'connect', { signal })))) return null;
    const deadline = performance.now() + ACCEPTED_WITHIN_MS;
    for (;;) {
      const end = await otherEnd(socket);
      if (end !== 'nobody' && end !== 'away') return end;
      // Who cuts the connection is in no table any more either.
      await wait(LOOK_EVERY_MS);
      if (socket.destroyed || performance.now() > deadline) return null;
      if (end === 'away') return end;
    }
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
  const end = await whoAnswers(port, signal);
  if (end === null) return null;
  // Only root can have led the port to where the table does not reach, as for a container.
  if (end === 'self' || end === 'away') return true;
  const listeners = await system.previewListeners(port).catch(() => null);
  const there = listeners?.filter(
    ({ address }) => !address.includes(':') || /^[0:]+$/.test(address),
  );
  // Other systems show nobody the programs of other users. Where they show nothing at all, nobody knows.
  if (end === 'unknown') return there?.some(({ pid }) => pid > 0) ?? true;
  // What root has started may go on as somebody else.
  return pid !== undefined && !!there?.length && system.ownsListeners(pid, there);
}
