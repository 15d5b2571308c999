import { request } from 'node:https';
import { json } from 'node:stream/consumers';
import { isRecord } from '../../../base/common/is-record';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import { RepositoryFailure, type RepositoryFailureCode } from '../repository-failure';
import type { ManagedPullRequestAction } from './actions';

interface ManagedCallOptions {
  canonicalUrl: string;
  /** Returns the user name and password for the host. */
  credential: () => Promise<{ username: string; password: string }>;
  /** The certificate to trust for this host. Without it, the system's certificates are used. */
  certificate?: string;
  signal?: AbortSignal;
  /** Called when the host rejects the credential. */
  onUnauthorized?: () => void;
}

const CALL_TIMEOUT_MS = 60_000;

const CODES: Readonly<Record<number, RepositoryFailureCode>> = {
  403: 'ACCESS_DENIED',
  409: 'MERGE_BLOCKED',
};

/**
 * Converts an error response to an error with the host's message. Its `outcome` says whether the failed request may
 * have changed something.
 */
function toFailure(status: number, responseBody: unknown): RepositoryFailure {
  const isDefinite = status >= 400 && status < 500 && status !== 408;
  const detail = isRecord(responseBody) && isRecord(responseBody.detail) ? responseBody.detail : {};
  const messages = ['The managed repository rejected this request.', getTextOrNull(detail.message)];
  return new RepositoryFailure(
    CODES[status] ?? 'SERVICE_UNAVAILABLE',
    messages.filter(Boolean).join(' '),
    { outcome: isDefinite ? 'not_started' : 'unknown' },
  );
}

/**
 * Returns a function that sends requests about pull requests to Vostrel Git. It doesn't use `fetch`, which can't be
 * given a certificate to trust.
 */
export const createVostrelGitClient =
  ({ canonicalUrl, credential, certificate, signal, onUnauthorized }: ManagedCallOptions) =>
  async (action: ManagedPullRequestAction): Promise<unknown> => {
    const { username, password } = await credential();
    const deadline = signal ?? AbortSignal.timeout(CALL_TIMEOUT_MS);
    return new Promise((resolve, reject) => {
      const sent = request(`${canonicalUrl.replace(/\.git$/, '')}/pull-requests`, {
        method: 'POST',
        auth: `${username}:${password}`,
        headers: { 'Content-Type': 'application/json' },
        signal: deadline,
        ...(certificate && { ca: certificate }),
      });
      sent.once('error', reject);
      sent.once('response', (response) => {
        const { statusCode = 0 } = response;
        if (statusCode >= 200 && statusCode < 300) {
          json(response).then(resolve, reject);
          return;
        }
        if (statusCode === 401) onUnauthorized?.();
        const refuse = (responseBody?: unknown) => reject(toFailure(statusCode, responseBody));
        json(response).then(refuse, () => refuse());
      });
      sent.end(JSON.stringify(action));
    });
  };
