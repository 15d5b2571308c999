import { isRecord } from '../../../../base/common/is-record';
import { sendToCloud } from '../../../../base/node/cloud-request';
import type { HostActionNatsCredential } from './host-action-credential';

export interface CredentialRequestOptions {
  apiBaseUrl: string;
  accessTokenForRequest: () => Promise<string | null>;
  fetchImpl?: typeof fetch;
}

export type RequestHostActionCredential = (
  runtimeId: string,
  generation: number,
  signal: AbortSignal,
) => Promise<HostActionNatsCredential>;

/** The caller ends it sooner. */
const REQUEST_TIMEOUT_MS = 30_000;

const isWorthAnotherTry = (status: number) => [401, 408, 429].includes(status) || status >= 500;

/** What a refused request says of itself, as far as it does. */
export function hostActionNatsCredentialFailure(
  status: number,
  body: unknown,
): { code?: string; message?: string; retryable: boolean } {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {};
  return {
    ...(typeof error.code === 'string' && { code: error.code }),
    ...(typeof error.message === 'string' && { message: error.message }),
    retryable: typeof error.retryable === 'boolean' ? error.retryable : isWorthAnotherTry(status),
  };
}

export const createHostActionCredentialRequest =
  ({
    apiBaseUrl,
    accessTokenForRequest,
    fetchImpl,
  }: CredentialRequestOptions): RequestHostActionCredential =>
  async (runtimeId, generation, signal) => {
    const accessToken = await accessTokenForRequest();
    if (!accessToken) {
      throw new Error('Authentication is required before connecting host-action NATS responder.');
    }
    const response = await sendToCloud(
      apiBaseUrl,
      '/chat/host-actions/nats-credentials',
      {
        method: 'POST',
        body: { runtime_id: runtimeId, generation },
        accessToken,
        signal,
        timeoutMs: REQUEST_TIMEOUT_MS,
      },
      fetchImpl,
    );
    if (response.ok) return (await response.json()) as HostActionNatsCredential;
    const body: unknown = await response.json().catch(() => null);
    const { message, ...facts } = hostActionNatsCredentialFailure(response.status, body);
    throw Object.assign(
      new Error(
        `Failed to issue host-action NATS credentials: ${message ?? `HTTP ${response.status}`}`,
      ),
      facts,
    );
  };
