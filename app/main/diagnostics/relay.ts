import type { IncomingMessage, ServerResponse } from 'node:http';
import { isSameSecret } from '../../../base/node/same-secret';

/** The largest batch that a collector may send. */
export const MAX_OTLP_BYTES = 262_144;

export interface RelayOptions {
  relayToken: string;
  /** The grant goes on. */
  isCurrent: () => boolean;
  /** The access token of the account that allowed sharing; null when it is not signed in. */
  accessToken: (options: { force: boolean }) => Promise<string | null>;
  /** The cloud service's status. */
  upload: (accessToken: string, batch: Uint8Array) => Promise<number>;
  /** The cloud service takes nothing more for this grant. */
  onRefused: () => void;
}

/** Null once there is more than a batch can have. */
async function readBatch(request: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size > MAX_OTLP_BYTES) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Carries the collector's batches to the cloud service, in the user's name and unread. */
export function createRelay(options: RelayOptions) {
  const { relayToken, isCurrent, accessToken, upload, onRefused } = options;

  const isFromCollector = ({ method, url, headers }: IncomingMessage) =>
    method === 'POST' &&
    url === '/v1/logs' &&
    isSameSecret(headers.authorization ?? '', `Bearer ${relayToken}`) &&
    headers['content-type'] === 'application/x-protobuf' &&
    headers['content-encoding'] === undefined;

  async function forward(request: IncomingMessage, response: ServerResponse): Promise<number> {
    if (!isCurrent() || !isFromCollector(request)) return 403;
    const batch = await readBatch(request);
    if (!batch) return 413;
    let status = 401;
    for (const force of [false, true]) {
      const token = await accessToken({ force });
      if (!token || !isCurrent()) return 403;
      status = await upload(token, batch);
      // The token may have run out: a new one gets one more try.
      if (status !== 401) break;
    }
    if (!isCurrent()) return 403;
    if (status === 401 || status === 403) response.once('close', onRefused);
    return status;
  }

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    // The collector keeps the batch, and comes again.
    const status = await forward(request, response).catch(() => 503);
    // Of a request that is refused half-way, the rest is not worth reading.
    if (!request.complete) response.setHeader('Connection', 'close');
    response.writeHead(status, { 'Content-Type': 'application/x-protobuf' }).end();
  };
}
