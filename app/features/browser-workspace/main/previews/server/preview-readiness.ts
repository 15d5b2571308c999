import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { setTimeout as sleep } from 'node:timers/promises';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { lookUpAllIpAddresses } from './preview-listener-ownership';

/** Waits before the next readiness check. Throws an error if the signal is aborted. */
export const waitForNextReadinessProbe = (delayMs: number, signal: AbortSignal): Promise<void> =>
  sleep(delayMs, undefined, { signal }).catch(() => {
    throw new Error('Preview readiness probe cancelled.');
  });

const MAX_REDIRECTS = 10;

/**
 * Sends a request. `fetch` isn't used because it never returns if a server accepts the connection and closes it
 * without a response.
 */
function sendRequest(url: URL, signal: AbortSignal): Promise<IncomingMessage> {
  const { get } = url.protocol === 'https:' ? https : http;
  return new Promise((resolve, reject) => {
    const lookup = { lookup: lookUpAllIpAddresses, autoSelectFamily: true };
    const options = { ...lookup, signal, agent: false, headers: { Accept: '*/*' } };
    get(url, options, resolve).on('error', reject);
  });
}

const CERTIFICATE_ERROR = /CERT|SELF_SIGNED|UNABLE_TO_VERIFY/;

/**
 * Returns whether the URL responds with an expected status. Follows redirects and checks the status of the last
 * response. If the page isn't ready, `setReason` is called with the reason.
 */
export async function checkHttpReady(
  url: string,
  expectStatus: readonly number[] | undefined,
  signal: AbortSignal,
  setReason: (hindrance: string) => void = () => {},
): Promise<boolean> {
  try {
    let address = new URL(url);
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const response = await sendRequest(address, signal);
      response.on('error', () => {}).destroy();
      const { statusCode = 0, headers } = response;
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        address = new URL(headers.location, address);
        continue;
      }
      const isReady = expectStatus?.length
        ? expectStatus.includes(statusCode)
        : statusCode >= 200 && statusCode < 300;
      if (!isReady) {
        setReason(`${url} returned the unexpected HTTP status ${statusCode}.`);
      }
      return isReady;
    }
    setReason(`${url} redirected too many times.`);
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (signal.aborted) setReason(`${url} did not answer in time.`);
    else if (CERTIFICATE_ERROR.test(code)) {
      setReason(
        `${url} has a certificate that this computer does not trust. Use http for the preview.`,
      );
    } else setReason(`${url} did not answer: ${getErrorMessage(error)}`);
  }
  return false;
}
