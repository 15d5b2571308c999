import { request } from 'node:https';
import { json } from 'node:stream/consumers';
import { isRecord } from '../../../base/common/is-record';
import { nonEmptyText } from '../../../base/common/non-empty-text';
import { RepositoryFailure, type RepositoryFailureCode } from '../repository-failure';
import type { ManagedPullRequestAction } from './actions';

interface ManagedCallOptions {
  canonicalUrl: string;
  /** What git would sign in with. */
  credential: () => Promise<{ username: string; password: string }>;
  /** The host's own, trusted for this host alone; without it those of the system count. */
  certificate?: string;
  signal?: AbortSignal;
  /** The host no longer takes the credential. */
  onUnauthorized?: () => void;
}

const CALL_TIMEOUT_MS = 60_000;

const CODES: Readonly<Record<number, RepositoryFailureCode>> = {
  403: 'ACCESS_DENIED',
  409: 'MERGE_BLOCKED',
};

/** A definite refusal changed nothing; of all else nobody knows. The host's own words say what to do. */
function refusalOf(status: number, answer: unknown): RepositoryFailure {
  const isDefinite = status >= 400 && status < 500 && status !== 408;
  const detail = isRecord(answer) && isRecord(answer.detail) ? answer.detail : {};
  const words = ['The managed repository rejected this request.', nonEmptyText(detail.message)];
  return new RepositoryFailure(
    CODES[status] ?? 'SERVICE_UNAVAILABLE',
    words.filter(Boolean).join(' '),
    { outcome: isDefinite ? 'not_started' : 'unknown' },
  );
}

/**
 * Asks Vostrel's own host for actions with pull requests, where git asks for the files. `fetch` can't
 * be told of a certificate.
 */
export const createManagedCall =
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
        const refuse = (answer?: unknown) => reject(refusalOf(statusCode, answer));
        json(response).then(refuse, () => refuse());
      });
      sent.end(JSON.stringify(action));
    });
  };
