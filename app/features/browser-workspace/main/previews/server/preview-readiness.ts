import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { setTimeout as sleep } from 'node:timers/promises';

/** Fails when it is cancelled. */
export const waitForNextReadinessProbe = (delayMs: number, signal: AbortSignal): Promise<void> =>
  sleep(delayMs, undefined, { signal }).catch(() => {
    throw new Error('Preview readiness probe cancelled.');
  });

const MOST_REDIRECTS = 10;

/** `fetch` waits for ever for a server that takes a connection and closes it, as one without a backend. */
function ask(url: URL, signal: AbortSignal): Promise<IncomingMessage> {
  const { get } = url.protocol === 'https:' ? https : http;
  return new Promise((resolve, reject) => {
    get(url, { signal, agent: false, headers: { Accept: '*/*' } }, resolve).on('error', reject);
  });
}

/**
 * Redirects are followed: where they end counts. `onOtherStatus` hears of each answer that is not that of
 * a ready page.
 */
export async function checkHttpReady(
  url: string,
  expectStatus: readonly number[] | undefined,
  signal: AbortSignal,
  onOtherStatus: (status: number) => void = () => {},
): Promise<boolean> {
  try {
    let address = new URL(url);
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      const answer = await ask(address, signal);
      answer.on('error', () => {}).destroy();
      const { statusCode = 0, headers } = answer;
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        address = new URL(headers.location, address);
        continue;
      }
      const isReady = expectStatus?.length
        ? expectStatus.includes(statusCode)
        : statusCode >= 200 && statusCode < 300;
      if (!isReady) onOtherStatus(statusCode);
      return isReady;
    }
  } catch {
    // Nobody answers yet.
  }
  return false;
}
