import { get } from 'node:http';
import { createInterface } from 'node:readline';

const RETRY_MS = 2000;

/**
 * Keeps a request to the local cloud service open, so that the service continues to run while this process runs. If the
 * connection is lost, for example because the service was restarted, sends a new request. The service also uses the
 * open response to report invitations that the user has opened in a browser.
 */
export function keepCloudServiceRunning(
  keepAliveUrl: string,
  onInvitationOpened: (token: string) => void,
  reconnectDelayMs = RETRY_MS,
): void {
  const request = get(keepAliveUrl, { agent: false }, (response) => {
    // Without this `error` listener, a lost connection would cause an uncaught exception.
    const lines = createInterface(response).on('error', () => {});
    lines.on('line', (line) => {
      const [, token] = /^\{"invitation":"([\w-]+)"\}$/.exec(line) ?? [];
      if (token) onInvitationOpened(token);
    });
  });
  // Ignores errors of the request. Without this listener, a lost connection would cause an uncaught exception.
  request.on('error', () => {});
  request.on('close', () => {
    setTimeout(
      keepCloudServiceRunning,
      reconnectDelayMs,
      keepAliveUrl,
      onInvitationOpened,
      reconnectDelayMs,
    ).unref();
  });
}
