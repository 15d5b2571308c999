import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../../../../../base/common/message-of';
import { lookUpAsBrowser } from './preview-listener-ownership';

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
    const lookup = { lookup: lookUpAsBrowser, autoSelectFamily: true };
    const options = { ...lookup, signal, agent: false, headers: { Accept: '*/*' } };
    get(url, options, resolve).on('error', reject);
  });
}

const OWN_CERTIFICATE = /CERT|SELF_SIGNED|UNABLE_TO_VERIFY/;

/** Redirects are followed: where they end counts. `note` hears what is in the way of a ready page. */
export async function checkHttpReady(
  url: string,
  expectStatus: readonly number[] | undefined,
  signal: AbortSignal,
  note: (hindrance: string) => void = () => {},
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
      if (!isReady) {
        note(`${url} answered with status ${statusCode}, which is not that of a ready page.`);
      }
      return isReady;
    }
    note(`${url} leads from one address to the next.`);
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (signal.aborted) note(`${url} did not answer in time.`);
    else if (OWN_CERTIFICATE.test(code)) {
      note(
        `${url} has a certificate that this computer does not trust. Serve the preview by http.`,
      );
    } else note(`${url} did not answer: ${messageOf(error)}`);
  }
  return false;
}
