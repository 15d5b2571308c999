import type { ConnectionOptions, NatsConnection } from 'nats';
import { type NatsEndpoints, serverNameOf } from './host-action-credential';

export type NatsDial = (options: ConnectionOptions) => Promise<NatsConnection>;

const DIAL_BUDGET_MS = 10_000;

/** Tries the servers one after the other; all share the time, and what one leaves the next can use. */
export async function connectHostActionNats(
  { endpoints, tls }: NatsEndpoints,
  options: ConnectionOptions,
  dial: NatsDial,
  signal: AbortSignal,
): Promise<NatsConnection> {
  const deadline = Date.now() + (options.timeout ?? DIAL_BUDGET_MS);
  let failure: unknown = new Error('Host-action connection timed out');
  for (const [place, endpoint] of endpoints.entries()) {
    signal.throwIfAborted();
    const left = deadline - Date.now();
    if (left <= 0) break;
    // The client hands these on to the system's own.
    const security = tls && { ...tls, servername: serverNameOf(endpoint) };
    try {
      const connection = await dial({
        ...options,
        ...(security && { tls: security }),
        servers: [endpoint],
        // The name is looked up within the time that the dial has.
        resolve: false,
        timeout: Math.max(1, Math.floor(left / (endpoints.length - place))),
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
