/*
 * Sends requests about GitHub to the cloud service for the signed-in account, and turns refusals
 * and failed connections into errors with a sentence for the user. The account at the start is the
 * reference: it is compared again once the access token arrives, when sending fails and after the
 * body is read, so that a result isn't handed to the session of another account.
 */
import { isRecord } from '../../../../../base/common/is-record';
import { sendToCloud } from '../../../../../base/node/cloud-request';

export interface GitHubBackend {
  apiBaseUrl: string;
  getAccountId: () => string | null;
  getAccessToken: () => Promise<string | null>;
  fetch?: typeof fetch;
}

interface BackendRequest {
  method?: 'GET' | 'POST' | 'DELETE';
  body?: unknown;
  signal?: AbortSignal;
  /** Proves that the request comes from the computer on which the agent runtime runs. */
  proof?: string;
}

/** The reason why the cloud service refused access to GitHub. */
export class GitHubConnectionError extends Error {
  override readonly name = 'GitHubConnectionError';

  constructor(
    readonly code: string,
    message: string,
    /** The number of seconds to wait before trying again. */
    readonly retryAfter?: number,
  ) {
    super(message);
  }
}

const SESSION_ROUTE = '/agents/sidecar/runtimes/repository-session';
const TIMEOUT_MS = 25_000;
/** Longer than `TIMEOUT_MS`, because the cloud service may have to contact this computer's agent runtime first. */
const TIMEOUT_WITH_PROOF_MS = 45_000;

/**
 * A code listed here decides the error before the status is looked at, so a 401 with
 * `AUTHENTICATION_REQUIRED` asks for a retry and not for a new sign-in.
 */
const MESSAGES = new Map([
  [
    'GITHUB_CONNECTION_REQUIRED',
    'Reconnect the Vostrel GitHub App in Settings > Code Backup, then retry.',
  ],
  [
    'GITHUB_DEVICE_FLOW_DISABLED',
    'Enable Device Flow in the development GitHub App settings, then connect again.',
  ],
  [
    'REPOSITORY_UNAVAILABLE',
    'Check the project’s repository link and add this repository to the Vostrel GitHub App in Settings > Code Backup > Manage repositories.',
  ],
  [
    'ACCESS_DENIED',
    'This GitHub operation is not authorized. Check project access and the Vostrel GitHub App’s repository permissions.',
  ],
  [
    'AUTHENTICATION_REQUIRED',
    'The desktop runtime must reconnect before authorizing GitHub. Retry shortly.',
  ],
  [
    'EXECUTION_UNAVAILABLE',
    'The desktop runtime or repository binding changed. Reconnect and retry.',
  ],
  ['NOT_SUPPORTED', 'Use this project’s configured source provider for Git operations.'],
]);

/**
 * Accepts only whole seconds: "30" gives 30, while a missing header, "0" or the date form of
 * `Retry-After` gives undefined.
 */
function secondsToWait(headers: Headers): number | undefined {
  const text = headers.get('Retry-After') ?? '';
  const seconds = /^\d+$/.test(text) ? Number(text) : 0;
  return Number.isSafeInteger(seconds) && seconds > 0 ? seconds : undefined;
}

function createRefusedError({ status, headers }: Response, body: unknown): Error {
  // Expects the code at `detail.code`. Without one, the fallback code has no entry in `MESSAGES`,
  // so the status chooses the sentence.
  const detail = isRecord(body) && isRecord(body.detail) ? body.detail : {};
  const code = typeof detail.code === 'string' ? detail.code : 'SERVICE_UNAVAILABLE';
  const sentence = MESSAGES.get(code);
  if (sentence) return new GitHubConnectionError(code, sentence);
  if (status === 401) return new Error('Sign in to Vostrel again to manage GitHub.');
  const message =
    status === 404
      ? 'Update the Vostrel backend before connecting GitHub.'
      : 'The backend GitHub connection could not be checked. Retry shortly.';
  const retryAfter = code === 'GITHUB_DEVICE_THROTTLED' ? secondsToWait(headers) : undefined;
  return new GitHubConnectionError(code, message, retryAfter);
}

/**
 * Sends a request about GitHub to the cloud service. Throws if another account signs in before the response arrives.
 */
export async function githubBackendRequest(
  { apiBaseUrl, getAccountId, getAccessToken, fetch }: GitHubBackend,
  route: string,
  { signal, proof, ...request }: BackendRequest = {},
): Promise<unknown> {
  const account = getAccountId();
  const checkAccount = () => {
    if (getAccountId() === account) return;
    throw new Error('Your Vostrel account changed. Open GitHub settings again.');
  };
  const signInFirst = () => new Error('Sign in to Vostrel to manage GitHub.');
  if (!account) throw signInFirst();
  const accessToken = await getAccessToken();
  // The sign-in may have changed during the wait, so this comes before the token is used or found
  // missing.
  checkAccount();
  if (!accessToken) throw signInFirst();

  // `proof` was taken out of `request`, so it travels only as a header, and it also selects the
  // longer timeout. Spreading false or undefined adds no header.
  const options = {
    ...request,
    accessToken,
    signal,
    redirect: 'error' as const,
    timeoutMs: proof ? TIMEOUT_WITH_PROOF_MS : TIMEOUT_MS,
    headers: {
      'Content-Type': 'application/json',
      ...(route === SESSION_ROUTE && { 'X-Vostrel-Repository-Protocol': 'cli-v1' }),
      ...(proof && { 'X-Vostrel-Runtime-Token': proof }),
    },
  };
  const response = await sendToCloud(apiBaseUrl, route, options, fetch).catch(() => {
    // The order picks the reason to report: a changed account first, then the caller's own abort
    // reason, and the general sentence for whatever remains.
    checkAccount();
    signal?.throwIfAborted();
    throw new Error('Could not reach Vostrel. Check your connection and try again.');
  });
  // A body that isn't JSON becomes null: a refusal is then judged by its status, and a successful
  // call returns null.
  const body: unknown = await response.json().catch(() => null);
  // Precedes the check of `ok`, so that even a refusal meant for the former account isn't reported
  // as one.
  checkAccount();
  if (!response.ok) throw createRefusedError(response, body);
  return body;
}
