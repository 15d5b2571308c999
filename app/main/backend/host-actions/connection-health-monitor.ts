import { withDeadline } from '../../../../base/common/deadline';

const HEALTH_INTERVAL_MS = 10_000;
const HEALTH_TIMEOUT_MS = 5000;

interface Watch {
  connection: { flush(): Promise<void> };
  expiry: number | null;
  onUnhealthy: (error: Error) => void;
  ending: AbortController;
  timer?: NodeJS.Timeout;
  check?: Promise<void>;
}

/** Asks a connection now and then whether it still lives, and says once when it does not. */
export class ConnectionHealthMonitor {
  private current: Watch | null = null;

  watch(
    connection: Watch['connection'],
    expiry: number | null,
    onUnhealthy: Watch['onUnhealthy'],
  ): void {
    this.stop();
    this.current = { connection, expiry, onUnhealthy, ending: new AbortController() };
    this.schedule(this.current);
  }

  /** Checks at once, in place of the next check; those who ask meanwhile share it. */
  async checkNow(): Promise<void> {
    const watch = this.current;
    if (!watch) return;
    clearTimeout(watch.timer);
    watch.check ??= this.check(watch).finally(() => {
      watch.check = undefined;
      this.schedule(watch);
    });
    await watch.check;
  }

  stop(): void {
    const watch = this.current;
    this.current = null;
    clearTimeout(watch?.timer);
    watch?.ending.abort(new Error('The connection is no longer watched.'));
  }

  private schedule(watch: Watch): void {
    if (this.current !== watch) return;
    const left = watch.expiry === null ? Number.POSITIVE_INFINITY : watch.expiry - Date.now();
    const wait = Math.max(1, Math.min(HEALTH_INTERVAL_MS, left));
    watch.timer = setTimeout(() => void this.checkNow(), wait);
  }

  private async check(watch: Watch): Promise<void> {
    const { connection, expiry, ending, onUnhealthy } = watch;
    const checkExpiry = () => {
      if (expiry !== null && expiry <= Date.now()) {
        throw new Error('Host-action NATS credentials expired.');
      }
    };
    try {
      checkExpiry();
      const late = 'Host-action NATS health check timed out.';
      await withDeadline(() => connection.flush(), HEALTH_TIMEOUT_MS, late, ending.signal);
      checkExpiry();
    } catch (error) {
      if (this.current !== watch) return;
      this.stop();
      onUnhealthy(error as Error);
    }
  }
}
