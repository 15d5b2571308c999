import type { ConnectionOptions, NatsConnection } from 'nats';
import { getTlsServerName, type NatsEndpoints } from './host-action-credential';

export type NatsDial = (options: ConnectionOptions) => Promise<NatsConnection>;

const TOTAL_TIMEOUT_MS = 10_000;

/** Tries the servers one after another. The remaining time is divided equally among the remaining servers. */
export async function connectHostActionNats(
  { endpoints, tls }: NatsEndpoints,
  options: ConnectionOptions,
  dial: NatsDial,
  signal: AbortSignal,
): Promise<NatsConnection> {
  const deadline = Date.now() + (options.timeout ?? TOTAL_TIMEOUT_MS);
  let failure: unknown = new Error('Host-action connection timed out');
  for (const [index, endpoint] of endpoints.entries()) {
    signal.throwIfAborted();
    const remainingMs = deadline - Date.now();
    if (remainingMs <= 0) break;
    // Adds the host name that the server's certificate must contain. The NATS client passes these options to Node's
    // `tls.connect`.
    const tlsOptions = tls && { ...tls, servername: getTlsServerName(endpoint) };
    try {
      const connection = await dial({
        ...options,
        ...(tlsOptions && { tls: tlsOptions }),
        servers: [endpoint],
        // Turns off the host-name lookup of the NATS client, because the `timeout` option doesn't limit the duration of
        // this lookup.
        resolve: false,
        timeout: Math.max(1, Math.floor(remainingMs / (endpoints.length - index))),
      });
      if (!signal.aborted) return connection;
      await connection.close().catch(() => {});
    } catch (error) {
      failure = error;
    }
    signal.throwIfAborted();
  }
  throw failure;
}
