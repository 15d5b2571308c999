/*
 * Obtains the NATS credential for a runtime by posting its id and generation to the cloud service.
 * The outer function fixes the URL, token source and optional fetch, and the inner one gets a
 * fresh token per call, sends the request and either returns the parsed body or throws an error
 * worded from the response.
 */
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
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

/** The time limit for requesting credentials. Normally, the caller cancels the request earlier. */
const REQUEST_TIMEOUT_MS = 30_000;

/** Returns the error message from the response, or a general one if it contains none. */
export function getCredentialRequestErrorMessage(status: number, body: unknown): string {
  // Falls back to an empty object unless both the body and its `error` are records, so a null body
  // from unreadable JSON with status 502 ends in the general message with "HTTP 502".
  const { message } = isRecord(body) && isRecord(body.error) ? body.error : {};
  return hasText(message) ? message : `The cloud service refused the connection (HTTP ${status}).`;
}

export const createHostActionCredentialRequest =
  ({
    apiBaseUrl,
    accessTokenForRequest,
    fetchImpl,
  }: CredentialRequestOptions): RequestHostActionCredential =>
  async (runtimeId, generation, signal) => {
    const accessToken = await accessTokenForRequest();
    // Without a token, the request fails here before anything is sent.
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
    // The body is cast, not validated, so its shape rests on the service.
    if (response.ok) return (await response.json()) as HostActionNatsCredential;
    throw new Error(
      getCredentialRequestErrorMessage(response.status, await response.json().catch(() => null)),
    );
  };
