import { get } from 'node:http';

const RETRY_MS = 2000;

/**
 * Tells the local cloud service that it is needed, by a request that stays open for as long as this
 * process runs. A service that was started again is told anew.
 */
export function holdCloudServiceLease(address: string, retryMs = RETRY_MS): void {
  const request = get(address, { agent: false }, (answer) => answer.resume());
  // Without a listener a lost connection would be an uncaught error.
  request.on('error', () => {});
  request.on('close', () => {
    setTimeout(holdCloudServiceLease, retryMs, address, retryMs).unref();
  });
}
