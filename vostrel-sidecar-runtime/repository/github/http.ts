import { createSignalWithTimeout } from '../../../base/common/deadline';
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { isRecord } from '../../../base/common/is-record';
import { getErrorMessage } from '../../../base/common/message-of';
import { isOperationRefusedError, RepositoryFailure, unknownWrite } from '../repository-failure';
import { type ProviderRecord, record, unavailable } from '../response-validation';

type Effect = 'read' | 'write';

/** A repository on GitHub, and the account and credentials for accessing it. */
interface GitHubRepositorySession {
  /** The repository's name, such as "owner/name". */
  fullName: string;
  repositoryId: string;
  providerLogin: string;
  credential: (effect: Effect) => Promise<string>;
  /** Called when GitHub rejects the credential. */
  credentialRejected?: () => void;
  signal: AbortSignal;
}

export interface ProviderRequest {
  method: string;
  headers: Readonly<Record<string, string>>;
  body?: string;
  signal: AbortSignal;
}

/** Sends a request to GitHub's API and returns the response. */
export type ProviderFetch = (url: string, request: ProviderRequest) => Promise<Response>;

interface RequestOptions {
  method?: string;
  body?: unknown;
  accept?: string;
  /** Whether a POST request only reads data. */
  isQuery?: boolean;
  /** An error status that the caller expects. A response with this status is returned instead of throwing an error. */
  alsoTakes?: number;
}

const TIMEOUT_MS: Readonly<Record<Effect, number>> = { read: 45_000, write: 60_000 };
const SUCCESSES = [200, 201, 204];
export const GITHUB_API_VERSION = '2026-03-10';
export const LARGEST_RESPONSE_BYTES = 786_432;

const PART = '[A-Za-z0-9][A-Za-z0-9_.-]{0,99}';
const FULL_NAME = new RegExp(`^${PART}/${PART}$`);
/** Matches the tokens that a GitHub App gets for a user, but no other tokens. */
const USER_TOKEN = /^ghu_[A-Za-z0-9_.-]+$/;
const FORBIDDEN_CHARACTERS = /[\r\n\\\0#]/;

/** Converts an error response from GitHub to an error. */
function toFailure({ status, headers }: Response): RepositoryFailure {
  const isLimit = headers.get('x-ratelimit-remaining') === '0' || headers.has('retry-after');
  if (status === 429 || (status === 403 && isLimit)) {
    const message = 'The provider rate limit was reached.';
    return new RepositoryFailure('RATE_LIMITED', message, { retryable: true });
  }
  switch (status) {
    case 401:
      return new RepositoryFailure(
        'CONNECTION_REQUIRED',
        'Reconnect the host GitHub App connection.',
      );
    case 403:
    case 404:
      return new RepositoryFailure('ACCESS_DENIED', 'The provider resource is unavailable.');
    case 400:
    case 422:
      return new RepositoryFailure(
        'INVALID_ARGUMENT',
        'The provider rejected the repository request.',
      );
    case 405:
    case 409:
      return new RepositoryFailure('MERGE_BLOCKED', 'The provider rejected the current merge.', {
        reason: 'provider_rejected',
      });
    default:
      return new RepositoryFailure(
        'SERVICE_UNAVAILABLE',
        'The provider did not return verified state.',
        { retryable: true },
      );
  }
}

const isInDoubt = (status: number) => status < 400 || status === 408 || status >= 500;

/** Marks the error of a write request that hasn't changed anything on GitHub. */
function asNotStarted(error: unknown): unknown {
  if (!(error instanceof RepositoryFailure)) return error;
  const { code, message, detail } = error;
  return new RepositoryFailure(code, message, { ...detail, outcome: 'not_started' });
}

/** Sends the requests of one operation on a repository to GitHub's API. */
export class GitHubRepositoryHttp {
  readonly repositoryPath: string;
  readonly apiUrl = getGitHubAddresses(process.env).apiUrl;
  readonly webUrl = `https://${getGitHubAddresses(process.env).host}`;
  private writes = 0;

  constructor(
    readonly session: GitHubRepositorySession,
    private readonly send: ProviderFetch,
  ) {
    if (!FULL_NAME.test(session.fullName) || !/^[1-9]\d*$/.test(session.repositoryId)) {
      const message = 'The canonical repository identity is incomplete.';
      throw new RepositoryFailure('REPOSITORY_UNAVAILABLE', message);
    }
    this.repositoryPath = `/repos/${session.fullName}`;
  }

  /** The number of write requests that have been sent. */
  get writeCount(): number {
    return this.writes;
  }

  async json(path: string, method = 'GET', body?: unknown): Promise<unknown> {
    const response = await this.request(path, { method, body });
    if (response.status === 204) return undefined;
    return this.parseBody(response, method !== 'GET');
  }

  async text(path: string, accept: string): Promise<string> {
    return this.boundedText(await this.request(path, { accept }));
  }

  async graphql(query: string, variables: object, isMutation = false): Promise<ProviderRecord> {
    const refuse = (message: string) => (isMutation ? unknownWrite() : unavailable(message));
    const response = await this.request('/graphql', {
      method: 'POST',
      body: { query, variables },
      isQuery: !isMutation,
    });
    const body = await this.parseBody(response, isMutation);
    if (isRecord(body) && !('errors' in body) && isRecord(body.data)) return body.data;
    throw refuse('The provider could not verify repository state.');
  }

  /** Returns the classic protection of a branch, which is independent of rulesets. Returns null if it has none. */
  async classicProtection(branch: string): Promise<ProviderRecord | null> {
    const path = `${this.repositoryPath}/branches/${encodeURIComponent(branch)}/protection`;
    const response = await this.request(path, { alsoTakes: 404 });
    const body = record(await this.parseBody(response));
    if (response.status !== 404) return body;
    if (body.message === 'Branch not protected') return null;
    throw new RepositoryFailure('ACCESS_DENIED', 'Classic branch protection is unavailable.');
  }

  /**
   * Returns one page of the rules for a branch. Returns an empty list if the account's plan doesn't include rules for
   * private repositories, because GitHub then enforces none.
   */
  async branchRules(branch: string, query: string): Promise<unknown> {
    const path = `${this.repositoryPath}/rules/branches/${encodeURIComponent(branch)}?${query}`;
    const response = await this.request(path, { alsoTakes: 403 });
    const body = await this.parseBody(response);
    if (response.status !== 403) return body;
    if (/^Upgrade to GitHub\b/.test(String(record(body).message))) return [];
    throw toFailure(response);
  }

  private async request(
    path: string,
    { method = 'GET', body, accept, isQuery, alsoTakes }: RequestOptions,
  ): Promise<Response> {
    this.checkPath(path);
    const effect: Effect = method === 'GET' || isQuery ? 'read' : 'write';
    const token = await this.credentialFor(effect);
    const signal = createSignalWithTimeout(this.session.signal, TIMEOUT_MS[effect]);
    if (effect === 'write') this.writes += 1;
    const response = await this.send(this.apiUrl + path, {
      method,
      signal,
      headers: {
        Accept: accept ?? 'application/vnd.github+json',
        Authorization: `Bearer ${token}`,
        'X-GitHub-Api-Version': GITHUB_API_VERSION,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    }).catch((error) => {
      if (isOperationRefusedError(error)) throw error;
      if (effect === 'write') throw unknownWrite();
      console.warn('[repository] GitHub could not be asked:', getErrorMessage(error));
      const message = 'The provider is unavailable.';
      throw new RepositoryFailure('SERVICE_UNAVAILABLE', message, { retryable: true });
    });
    const { status } = response;
    if (SUCCESSES.includes(status) || status === alsoTakes) return response;
    if (effect === 'write' && isInDoubt(status)) throw unknownWrite();
    if (status === 401) this.session.credentialRejected?.();
    const refusal = toFailure(response);
    throw effect === 'write' ? asNotStarted(refusal) : refusal;
  }

  private checkPath(path: string): void {
    const { repositoryPath } = this;
    const isSameRepository =
      ['/graphql', '/user', repositoryPath].includes(path) || path.startsWith(`${repositoryPath}/`);
    const parts = (path.split('?')[0] ?? '').split('/');
    if (
      isSameRepository &&
      !FORBIDDEN_CHARACTERS.test(path) &&
      !parts.some((part) => part === '.' || part === '..')
    ) {
      return;
    }
    const message = 'Provider target is outside the canonical repository.';
    throw new RepositoryFailure('ACCESS_DENIED', message);
  }

  private async credentialFor(effect: Effect): Promise<string> {
    try {
      const token = await this.session.credential(effect);
      if (USER_TOKEN.test(token)) return token;
      const message = 'The host GitHub App connection is required.';
      throw new RepositoryFailure('CONNECTION_REQUIRED', message);
    } catch (error) {
      throw effect === 'write' ? asNotStarted(error) : error;
    }
  }

  /** Parses the response to a request. If the response to a write request can't be read, its outcome is unknown. */
  private async parseBody(response: Response, isWrite = false): Promise<unknown> {
    try {
      return JSON.parse(await this.boundedText(response));
    } catch {
      throw isWrite ? unknownWrite() : unavailable('The provider response is incomplete.');
    }
  }

  private async boundedText(response: Response): Promise<string> {
    const bytes = await response.arrayBuffer();
    try {
      if (bytes.byteLength > LARGEST_RESPONSE_BYTES) throw new Error('Too large');
      return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    } catch {
      throw unavailable('The provider response is incomplete or exceeds the limit.');
    }
  }
}
