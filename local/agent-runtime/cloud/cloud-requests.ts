import { setTimeout as pause } from 'node:timers/promises';
import { getRetryDelayMs } from '../../../base/common/retry-delay';
import { sendToCloud } from '../../../base/node/cloud-request';
import type { Credentials } from '../credentials';

/** Thrown if the cloud service refuses a request. */
export class CloudRefusal extends Error {
  override name = 'CloudRefusal';
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly retryable: boolean,
  ) {
    super(message);
  }
}

/** Thrown if the cloud service doesn't respond. The request may still have taken effect. */
export class CloudUnreachable extends Error {
  override name = 'CloudUnreachable';
  constructor(readonly mayHaveArrived: boolean) {
    super('The cloud service did not respond.');
  }
}

export interface CloudRequest {
  method?: 'GET' | 'POST' | 'PATCH';
  path: string;
  body?: unknown;
  headers?: Record<string, string>;
  timeoutMs?: number;
  signal?: AbortSignal;
}

const NEVER_SENT = ['ECONNREFUSED', 'ENOTFOUND', 'EAI_AGAIN', 'EHOSTUNREACH', 'ENETUNREACH'];
const CREDENTIAL_WAIT_MS = 15_000;
/** How long to keep retrying a failed read request, so that a short outage of the cloud service doesn't end a turn. */
const READ_AGAIN_MS = 5_000;

/** Returns whether the same request may succeed a moment later. */
export const isTemporaryFailure = (error: unknown): boolean =>
  error instanceof CloudUnreachable ||
  (error instanceof CloudRefusal && (error.status >= 500 || error.status === 429));

/** Creates the error for a response in which the cloud service has refused a request. */
function readRefusal(status: number, body: string): CloudRefusal {
  let record: Record<string, unknown> = {};
  try {
    const parsed = JSON.parse(body);
    const error = parsed?.detail ?? parsed?.error ?? {};
    record = typeof error === 'string' ? { message: error } : error;
  } catch {}
  const code = record.error_code ?? record.code;
  const message =
    typeof record.message === 'string'
      ? record.message
      : `The cloud service returned HTTP status ${status}.`;
  return new CloudRefusal(
    status,
    typeof code === 'string' ? code : '',
    message,
    record.retryable === true,
  );
}

/** Sends requests to the cloud service on behalf of the user. */
export class CloudRequests {
  readonly #credentials: Credentials;
  readonly #requestCredentials: (version: number) => void;
  baseUrl = '';

  constructor(credentials: Credentials, requestCredentials: (version: number) => void) {
    this.#credentials = credentials;
    this.#requestCredentials = requestCredentials;
  }

  async json(request: CloudRequest): Promise<Record<string, unknown>> {
    const response = await this.send(request);
    return (await response.json()) as Record<string, unknown>;
  }

  async send(request: CloudRequest): Promise<Response> {
    const isRead = (request.method ?? 'GET') === 'GET';
    const startedAt = Date.now();
    for (let failures = 1; ; failures++) {
      try {
        return await this.#sendOnce(request);
      } catch (error) {
        const hasTime = Date.now() - startedAt <= READ_AGAIN_MS;
        const mayRetry = isRead && hasTime && isTemporaryFailure(error);
        if (!mayRetry) throw error;
        await pause(getRetryDelayMs(failures), undefined, { signal: request.signal }).catch(
          () => {},
        );
        request.signal?.throwIfAborted();
      }
    }
  }

  async #sendOnce(request: CloudRequest): Promise<Response> {
    const { version } = this.#credentials.current;
    const response = await this.#attempt(request);
    if (response.status !== 401) return this.#accept(response);

    // Asks for new credentials, because the access token may have expired.
    this.#requestCredentials(version);
    const hasNewCredentials = await this.#credentials.waitForNewerVersion(
      version,
      CREDENTIAL_WAIT_MS,
      request.signal,
    );
    return this.#accept(hasNewCredentials ? await this.#attempt(request) : response);
  }

  async #accept(response: Response): Promise<Response> {
    if (response.ok) return response;
    throw readRefusal(response.status, await response.text().catch(() => ''));
  }

  async #attempt(request: CloudRequest): Promise<Response> {
    const { path, timeoutMs = 30_000, ...options } = request;
    const { accessToken } = this.#credentials.current;
    try {
      return await sendToCloud(this.baseUrl, path, {
        ...options,
        timeoutMs,
        accessToken,
        redirect: 'error',
      });
    } catch (error) {
      request.signal?.throwIfAborted();
      const cause = (error as { cause?: { code?: string } }).cause;
      throw new CloudUnreachable(!NEVER_SENT.includes(cause?.code ?? ''));
    }
  }
}
