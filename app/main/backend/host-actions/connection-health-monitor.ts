/*
 * Watches one connection at a time by flushing it every ten seconds, or sooner if its credentials
 * expire first. Each finished check schedules the next, until a failure or `stop` ends the watch.
 * Timers and checks hold their own watch object and compare it with `current`, so a replaced watch
 * can neither report nor continue.
 */
import { withDeadline } from '../../../../base/common/deadline';

const HEALTH_INTERVAL_MS = 10_000;
const HEALTH_TIMEOUT_MS = 5000;

interface WatchedConnection {
  connection: { flush(): Promise<void> };
  expiry: number | null;
  onUnhealthy: (error: Error) => void;
  ending: AbortController;
  timer?: NodeJS.Timeout;
  check?: Promise<void>;
}

/** Checks a connection regularly, and reports once when it no longer works. */
export class ConnectionHealthMonitor {
  private current: WatchedConnection | null = null;

  watch(
    connection: WatchedConnection['connection'],
    expiry: number | null,
    onUnhealthy: WatchedConnection['onUnhealthy'],
  ): void {
    this.stop();
    this.current = { connection, expiry, onUnhealthy, ending: new AbortController() };
    this.schedule(this.current);
  }

  /** Checks immediately instead of at the next scheduled time. Concurrent calls share one check. */
  async checkNow(): Promise<void> {
    const watch = this.current;
    if (!watch) return;
    clearTimeout(watch.timer);
    // `check` is cleared before scheduling, so the next call starts a new check instead of
    // awaiting the finished one.
    watch.check ??= this.check(watch).finally(() => {
      watch.check = undefined;
      this.schedule(watch);
    });
    await watch.check;
  }

  stop(): void {
    const watch = this.current;
    // Cleared before the abort, so the check that the abort interrupts finds itself outdated and
    // reports nothing.
    this.current = null;
    clearTimeout(watch?.timer);
    watch?.ending.abort(new Error('The connection check was canceled.'));
  }

  private schedule(watch: WatchedConnection): void {
    if (this.current !== watch) return;
    const remainingMs =
      watch.expiry === null ? Number.POSITIVE_INFINITY : watch.expiry - Date.now();
    // With 4000 ms left, the next check runs at expiry instead of after 10 seconds; if the time
    // has passed, it runs after 1 ms.
    const delay = Math.max(1, Math.min(HEALTH_INTERVAL_MS, remainingMs));
    watch.timer = setTimeout(() => void this.checkNow(), delay);
  }

  private async check(watch: WatchedConnection): Promise<void> {
    const { connection, expiry, ending, onUnhealthy } = watch;
    const checkExpiry = () => {
      if (expiry !== null && expiry <= Date.now()) {
        throw new Error('Host-action NATS credentials expired.');
      }
    };
    try {
      checkExpiry();
      const timeoutMessage = 'Host-action NATS health check timed out.';
      await withDeadline(
        () => connection.flush(),
        HEALTH_TIMEOUT_MS,
        timeoutMessage,
        ending.signal,
      );
      // The flush can take up to five seconds, and the credentials may have expired meanwhile.
      checkExpiry();
    } catch (error) {
      if (this.current !== watch) return;
      // Stops before reporting, so `onUnhealthy` can call `watch` with a new connection without
      // this line ending that watch.
      this.stop();
      onUnhealthy(error as Error);
    }
  }
}
