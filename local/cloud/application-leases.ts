import type { Hono } from 'hono';
import { stream } from 'hono/streaming';
import { type CloudEnvironment, CloudError } from './service-module';
import { refuseOtherUsers } from './request-checks';

const LINGER_MS = 60_000;
const SIGN_OF_LIFE_MS = 30_000;

/**
 * Which applications use the service. An application, like the script that starts it, sends GET /lease
 * and leaves the request open for as long as it runs; the first line of the answer says that the lease holds.
 * One that asks with "?application" also hears there of invitations.
 * The operating system closes the connection of a killed application, so a lease cannot outlive it.
 * A service started with `--linger` ends a minute after its start or its last lease. If it ended just
 * before a lease was asked for, the request fails: start the service again.
 */
export function createRunningApplicationTracker(onDeserted?: () => void, onUsed?: () => void) {
  let held = 0;
  const applications = new Set<(line: object) => void>();
  let timer: NodeJS.Timeout | undefined;

  function watch() {
    clearTimeout(timer);
    if (held === 0 && onDeserted) timer = setTimeout(onDeserted, LINGER_MS);
  }

  watch();

  /** Answers how to give the lease back; doing so again changes nothing. */
  function take(): () => void {
    let holds = true;
    held += 1;
    watch();
    return () => {
      if (!holds) return;
      holds = false;
      held -= 1;
      watch();
    };
  }

  return {
    take,
    areHeld: () => held > 0,
    /** Each running application shows it; false where there is none. */
    openInvitation(token: string): boolean {
      for (const tell of applications) tell({ invitation: token });
      return applications.size > 0;
    },
    routes(app: Hono<CloudEnvironment>) {
      app.get('/lease', refuseOtherUsers, (c) => {
        // A page of any site can ask for an "image" here, and would keep the service from ending.
        if (c.req.header('Sec-Fetch-Site')) {
          throw new CloudError(403, 'forbidden', 'Leases are for applications.');
        }
        c.header('Content-Type', 'application/x-ndjson');
        return stream(c, async (answer) => {
          const giveBack = take();
          onUsed?.();
          const { socket } = c.env.incoming;
          const ended = new Promise<void>((resolve) => {
            socket.once('close', () => resolve());
            answer.onAbort(resolve);
            if (socket.destroyed) resolve();
          });
          // Some clients give up on an answer that stays silent for minutes.
          const signs = setInterval(() => void answer.write('{}\n'), SIGN_OF_LIFE_MS);
          await answer.write('{"lease":"held"}\n');
          const tell = (line: object) => void answer.write(`${JSON.stringify(line)}\n`);
          if (c.req.query('application') !== undefined) applications.add(tell);
          await ended;
          applications.delete(tell);
          clearInterval(signs);
          giveBack();
        });
      });
    },
    close() {
      onDeserted = undefined;
      onUsed = undefined;
      clearTimeout(timer);
    },
  };
}
