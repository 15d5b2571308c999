import { createSignalWithTimeout } from '../common/deadline';
import { SERVICE_UNREACHABLE } from '../common/service-unreachable';

export interface CloudRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** The request's body. A `Uint8Array` is sent unchanged, and anything else as JSON. */
  body?: unknown;
  accessToken?: string | null;
  headers?: Record<string, string>;
  timeoutMs: number;
  signal?: AbortSignal;
  redirect?: RequestInit['redirect'];
}

/**
 * The error codes of requests on a connection that was closed unnoticed, for example while the computer was asleep.
 */
const CLOSED_CONNECTION_CODES = ['ECONNRESET', 'EPIPE', 'ETIMEDOUT', 'UND_ERR_SOCKET'];

const isClosedConnectionError = (error: unknown) =>
  CLOSED_CONNECTION_CODES.includes((error as { cause?: { code?: string } }).cause?.code ?? '');

/**
 * Replaces a timeout or a network error by one whose message is meant for the user, because many callers show it.
 * Returns other errors unchanged.
 */
function toUserError(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  if (error.name === 'TimeoutError') return new DOMException(SERVICE_UNREACHABLE, 'TimeoutError');
  return error.message === 'fetch failed'
    ? new TypeError(SERVICE_UNREACHABLE, { cause: error.cause })
    : error;
}

/** Sends a request to the cloud service, and returns its response, even if that reports an error. */
export async function sendToCloud(
  apiBaseUrl: string,
  path: string,
  { body, accessToken, headers, timeoutMs, signal, ...options }: CloudRequest,
  fetchImpl = fetch,
): Promise<Response> {
  const signalWithTimeout = createSignalWithTimeout(signal, timeoutMs);
  const send = () =>
    fetchImpl(apiBaseUrl.replace(/\/+$/, '') + path, {
      ...options,
      headers: {
        ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      ...(body !== undefined && { body: body instanceof Uint8Array ? body : JSON.stringify(body) }),
      signal: signalWithTimeout,
    });
  const sendAgainIfClosed = async () => {
    try {
      return await send();
    } catch (error) {
      // If the connection was closed, sends the request again on a new one. Only GET requests can be repeated without
      // side effects.
      const isRepeatable = (options.method ?? 'GET') === 'GET';
      if (!isRepeatable || !isClosedConnectionError(error)) throw error;
      return send();
    }
  };
  try {
    return await sendAgainIfClosed();
  } catch (error) {
    throw signal?.aborted ? error : toUserError(error);
  }
}
