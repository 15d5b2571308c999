import { SERVICE_AWAY } from '../common/service-away';

export interface CloudRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Bytes are sent as they are, all else as JSON. */
  body?: unknown;
  accessToken?: string | null;
  headers?: Record<string, string>;
  timeoutMs: number;
  signal?: AbortSignal;
  redirect?: RequestInit['redirect'];
}

/** What a request meets on a connection that ended while nobody looked, as after the computer's sleep. */
const DEAD_CONNECTION = ['ECONNRESET', 'EPIPE', 'ETIMEDOUT', 'UND_ERR_SOCKET'];

const metDeadConnection = (error: unknown) =>
  DEAD_CONNECTION.includes((error as { cause?: { code?: string } }).cause?.code ?? '');

/** The same failure, in words for the user: many callers hand them on. */
function inPlainWords(error: unknown): unknown {
  if (!(error instanceof Error)) return error;
  if (error.name === 'TimeoutError') return new DOMException(SERVICE_AWAY, 'TimeoutError');
  return error.message === 'fetch failed'
    ? new TypeError(SERVICE_AWAY, { cause: error.cause })
    : error;
}

/** One request to the cloud service; what its answer means is for the caller to say. */
export async function sendToCloud(
  apiBaseUrl: string,
  path: string,
  { body, accessToken, headers, timeoutMs, signal, ...options }: CloudRequest,
  fetchImpl = fetch,
): Promise<Response> {
  const deadline = AbortSignal.timeout(timeoutMs);
  const send = () =>
    fetchImpl(apiBaseUrl.replace(/\/+$/, '') + path, {
      ...options,
      headers: {
        ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      ...(body !== undefined && { body: body instanceof Uint8Array ? body : JSON.stringify(body) }),
      signal: signal ? AbortSignal.any([signal, deadline]) : deadline,
    });
  const answer = send().catch((error) => {
    // The failure has cleared the dead connections away. Only reading twice does no harm.
    if ((options.method ?? 'GET') !== 'GET' || !metDeadConnection(error)) throw error;
    return send();
  });
  return answer.catch((error) => {
    throw signal?.aborted ? error : inPlainWords(error);
  });
}
