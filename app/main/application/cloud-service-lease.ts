import { get } from 'node:http';
import { createInterface } from 'node:readline';

const RETRY_MS = 2000;

/**
 * Tells the local cloud service that it is needed, with a request that stays open as long as this process runs. When
 * the connection ends, for example because the service was restarted, the request is sent again. In its response, the
 * service sends the tokens of invitations that are opened in a browser.
 */
export function holdCloudServiceLease(
  address: string,
  onInvitation: (token: string) => void,
  retryMs = RETRY_MS,
): void {
  const request = get(address, { agent: false }, (answer) => {
    // The request's `close` event below handles a lost connection.
    const lines = createInterface(answer).on('error', () => {});
    lines.on('line', (line) => {
      const [, token] = /^\{"invitation":"([\w-]+)"\}$/.exec(line) ?? [];
      if (token) onInvitation(token);
    });
  });
  // Without this listener, a lost connection would be an uncaught error.
  request.on('error', () => {});
  request.on('close', () => {
    setTimeout(holdCloudServiceLease, retryMs, address, onInvitation, retryMs).unref();
  });
}
