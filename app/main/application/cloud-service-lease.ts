import { get } from 'node:http';
import { createInterface } from 'node:readline';

const RETRY_MS = 2000;

/**
 * Tells the local cloud service that it is needed, by a request that stays open for as long as this
 * process runs. A service that was started again is told anew. By its answer the service hands over the
 * invitations that somebody opens in a browser.
 */
export function holdCloudServiceLease(
  address: string,
  onInvitation: (token: string) => void,
  retryMs = RETRY_MS,
): void {
  const request = get(address, { agent: false }, (answer) => {
    // Its end is heard below.
    const lines = createInterface(answer).on('error', () => {});
    lines.on('line', (line) => {
      const [, token] = /^\{"invitation":"([\w-]+)"\}$/.exec(line) ?? [];
      if (token) onInvitation(token);
    });
  });
  // Without a listener a lost connection would be an uncaught error.
  request.on('error', () => {});
  request.on('close', () => {
    setTimeout(holdCloudServiceLease, retryMs, address, onInvitation, retryMs).unref();
  });
}
