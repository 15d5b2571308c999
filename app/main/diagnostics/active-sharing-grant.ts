/*
 * Runs one period of log sharing, from `start` to a final `stop`. A server on the loopback
 * interface opens first, because the collector process needs its port and token to send batches
 * there; the relay then forwards them to the cloud service. Starting, relaying and stopping share
 * one abort signal, and a renewal moves the expiry time that the relay checks. The signal stays
 * aborted after a stop, so a new period needs a new instance.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Environment } from '../../../base/common/setting-names';
import type { ShellApplication } from '../../shell';
import { CollectorProcess } from './collector-process';
import type { DiagnosticsApiClient } from './diagnostics-api-client';
import { createHandlerToForwardLogsToCloud } from './log-upload-relay';
import type { SharingStore } from './sharing-store';

export interface SharingOptions {
  collectorScript: string;
  scriptRuntime: ShellApplication['scriptRuntime'];
  env?: Environment;
  api: Pick<DiagnosticsApiClient, 'uploadLogs'>;
  getDeviceId: () => Promise<string>;
  getAccessToken: (options: { force: boolean }) => Promise<string | null>;
  scopeOfToken: (accessToken: string) => Promise<string>;
}

/**
 * While the user allows sharing logs, runs the process that collects them and the local server that uploads them to the
 * cloud service.
 */
export class ActiveSharingGrant {
  /**
   * Must be declared above `relay`, whose initializer reads it. The 32 random bytes become 64
   * hexadecimal digits.
   */
  private readonly relayToken = randomBytes(32).toString('hex');
  private readonly stopping = new AbortController();
  private collector: CollectorProcess | null = null;
  private stopped: Promise<void> | null = null;
  private expiresAt: number;

  constructor(
    private readonly store: SharingStore,
    private readonly options: SharingOptions,
    private readonly onRefused: () => void,
  ) {
    this.expiresAt = store.expiresAt;
  }

  private readonly server = createServer((request, response) => {
    void this.relay(request, response);
  });

  /** Starts the local server and the collector process. `ended` resolves when that process has ended. */
  async start(): Promise<{ ended: Promise<void> }> {
    const { store, options, relayToken } = this;
    // Port 0 lets the system choose a free port, which is known only once the server is listening.
    this.server.listen(0, '127.0.0.1');
    await once(this.server, 'listening', { signal: this.stopping.signal });
    // `stop` can run after the server's event but before this method continues. Without this
    // check, a collector would start that `stop` had no chance to end.
    this.stopping.signal.throwIfAborted();
    this.collector = new CollectorProcess(
      options.collectorScript,
      options.scriptRuntime(),
      {
        logFolder: join(store.folder, 'logs'),
        storageFolder: join(store.folder, 'storage'),
        relayPort: (this.server.address() as AddressInfo).port,
        relayToken,
        expiresAt: this.expiresAt,
      },
      options.env,
    );
    return { ended: this.collector.ended };
  }

  renew(expiresAt: number): void {
    // Stored even before there is a collector, because `start` reads the time when it creates one.
    this.expiresAt = expiresAt;
    this.collector?.renew(expiresAt);
  }

  /** Stops uploading immediately. Resolves when the collector process has ended. */
  stop(): Promise<void> {
    // Repeated calls share one promise, so the steps for stopping run only once.
    this.stopped ??= this.end();
    return this.stopped;
  }

  private async end(): Promise<void> {
    // Aborting comes first, so that uploads end without waiting for the collector, which may take
    // seconds to stop.
    this.stopping.abort();
    this.server.close();
    this.server.closeAllConnections();
    await this.collector?.stop();
  }

  private relay = createHandlerToForwardLogsToCloud({
    relayToken: this.relayToken,
    // An expiry time equal to the current time already counts as expired.
    isCurrent: () => !this.stopping.signal.aborted && this.expiresAt > Date.now(),
    accessToken: async ({ force }) => {
      const token = await this.options.getAccessToken({ force });
      // A different user may have signed in since sharing was allowed. A token whose scope differs
      // from the stored one is treated as no token.
      const isOwner =
        token !== null && (await this.options.scopeOfToken(token)) === this.store.identity.scope;
      return isOwner ? token : null;
    },
    upload: async (token, batch) => {
      const deviceId = await this.options.getDeviceId();
      const { api } = this.options;
      const { epoch } = this.store.identity;
      const response = await api.uploadLogs(token, deviceId, batch, this.stopping.signal, epoch);
      // Only the status is needed, so the unread body is cancelled to release its connection.
      await response.body?.cancel();
      return response.status;
    },
    onRefused: () => this.onRefused(),
  });
}
