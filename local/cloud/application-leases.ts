import type { Hono } from 'hono';
import { stream } from 'hono/streaming';
import { refuseOtherOsUsers } from './request-checks';
import { type CloudEnvironment, CloudError } from './service-module';

const SHUTDOWN_DELAY_MS = 60_000;
const HEARTBEAT_MS = 30_000;

/**
 * Counts the running applications, so that the service can end when none is left. Each application holds a lease: a
 * request to GET /lease that stays open until the application ends, even if it is killed.
 */
export function createRunningApplicationTracker(
  onLastApplicationEnded?: () => void,
  onApplicationStarted?: () => void,
) {
  let leaseCount = 0;
  const applicationListeners = new Set<(line: object) => void>();
  let timer: NodeJS.Timeout | undefined;

  function updateShutdownTimer() {
    clearTimeout(timer);
    if (leaseCount === 0 && onLastApplicationEnded)
      timer = setTimeout(onLastApplicationEnded, SHUTDOWN_DELAY_MS);
  }

  updateShutdownTimer();

  function take(): () => void {
    let isHeld = true;
    leaseCount += 1;
    updateShutdownTimer();
    return () => {
      if (!isHeld) return;
      isHeld = false;
      leaseCount -= 1;
      updateShutdownTimer();
    };
  }

  return {
    take,
    areHeld: () => leaseCount > 0,
    /** Asks each running application to show the invitation. Returns false if no application is running. */
    openInvitation(token: string): boolean {
      for (const sendLine of applicationListeners) sendLine({ invitation: token });
      return applicationListeners.size > 0;
    },
    routes(app: Hono<CloudEnvironment>) {
      app.get('/lease', refuseOtherOsUsers, (c) => {
        // Refuses requests from web pages, which always have this header. Otherwise, any web page could keep the
        // service running by leaving a request open.
        if (c.req.header('Sec-Fetch-Site')) {
          throw new CloudError(
            403,
            'forbidden',
            'Only the Vostrel application can use this address.',
          );
        }
        c.header('Content-Type', 'application/x-ndjson');
        return stream(c, async (response) => {
          const releaseLease = take();
          onApplicationStarted?.();
          const { socket } = c.env.incoming;
          const connectionClosed = new Promise<void>((resolve) => {
            socket.once('close', () => resolve());
            response.onAbort(resolve);
            if (socket.destroyed) resolve();
          });
          // Some clients close a connection if nothing arrives on it for minutes.
          const heartbeat = setInterval(() => void response.write('{}\n'), HEARTBEAT_MS);
          await response.write('{"lease":"held"}\n');
          const sendLine = (line: object) => void response.write(`${JSON.stringify(line)}\n`);
          if (c.req.query('application') !== undefined) applicationListeners.add(sendLine);
          await connectionClosed;
          applicationListeners.delete(sendLine);
          clearInterval(heartbeat);
          releaseLease();
        });
      });
    },
    close() {
      onLastApplicationEnded = undefined;
      onApplicationStarted = undefined;
      clearTimeout(timer);
    },
  };
}
