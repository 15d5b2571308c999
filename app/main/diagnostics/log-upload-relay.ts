import type { IncomingMessage, ServerResponse } from 'node:http';
import { isSameSecret } from '../../../base/node/same-secret';

/** The maximum size in bytes of a batch of log records that the collector process sends. */
export const MAX_OTLP_BYTES = 262_144;

export interface LogForwardingOptions {
  relayToken: string;
  /** Log sharing was started with the user's consent. Returns whether that consent is still valid. */
  isCurrent: () => boolean;
  /** Returns the access token of the account that has allowed sharing logs, or null if that account isn't signed in. */
  accessToken: (options: { force: boolean }) => Promise<string | null>;
  /** Uploads a batch, and returns the HTTP status of the cloud service's response. */
  upload: (accessToken: string, batch: Uint8Array) => Promise<number>;
  /** Called when the cloud service has rejected the logs, so that sharing must end. */
  onRefused: () => void;
}

/** Reads the request's body, or returns null if it is larger than the maximum size of a batch. */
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

/**
 * Creates a request handler that receives logs from the log collector process, and forwards them to the cloud service
 * with the user's access token.
 */
export function createHandlerToForwardLogsToCloud(
  options: LogForwardingOptions,
): (request: IncomingMessage, response: ServerResponse) => Promise<void> {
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
      // Only a rejected access token (401) is worth a second attempt, with a new token.
      if (status !== 401) break;
    }
    if (!isCurrent()) return 403;
    if (status === 401 || status === 403) response.once('close', onRefused);
    return status;
  }

  return async (request, response) => {
    // Responds with status 503 if the upload fails. The collector then sends the batch again later.
    const status = await forward(request, response).catch(() => 503);
    // Closes the connection if the request was rejected before all of it had arrived.
    if (!request.complete) response.setHeader('Connection', 'close');
    response.writeHead(status, { 'Content-Type': 'application/x-protobuf' }).end();
  };
}
