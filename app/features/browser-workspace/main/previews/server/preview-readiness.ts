import { connect, type Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

/** Fails when it is cancelled. */
export const waitForNextReadinessProbe = (delayMs: number, signal: AbortSignal): Promise<void> =>
  sleep(delayMs, undefined, { signal }).catch(() => {
    throw new Error('Preview readiness probe cancelled.');
  });

/** Whether somebody takes connections there. */
export function checkPortReady(port: number, host: string, signal: AbortSignal): Promise<boolean> {
  if (signal.aborted) return Promise.resolve(false);
  return new Promise((resolve) => {
    let socket: Socket | undefined;
    const settle = (isReady: boolean) => {
      signal.removeEventListener('abort', cancel);
      socket?.destroy();
      resolve(isReady);
    };
    const cancel = () => settle(false);
    signal.addEventListener('abort', cancel, { once: true });
    socket = connect({ port, host });
    socket.on('connect', () => settle(true)).on('error', cancel);
  });
}

export async function checkHttpReady(
  url: string,
  expectStatus: readonly number[] | undefined,
  signal: AbortSignal,
): Promise<boolean> {
  try {
    const { status, ok, body } = await fetch(url, { signal });
    await body?.cancel().catch(() => {});
    return expectStatus?.length ? expectStatus.includes(status) : ok;
  } catch {
    return false;
  }
}
