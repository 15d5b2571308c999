import { getTextOrNull } from '../../base/common/non-empty-text';
import { RepositoryFailure } from './repository-failure';
import {
  type ProviderRecord,
  positive,
  record,
  sha,
  string,
  unavailable,
} from './response-validation';

type RepositoryProvider = 'github' | 'vostrel';

export interface NormalizedPullRequest {
  pr_number: number;
  url: string;
  title: string;
  state: 'open' | 'closed' | 'merged';
  head: string;
  base: string;
  head_sha: string;
  created_at?: string;
  updated_at?: string;
  metadata:
    | {
        availability: 'supported';
        draft: boolean;
        mergeable: 'mergeable' | 'conflicting' | 'unknown';
      }
    | { availability: 'unsupported'; reason: 'draft_review_metadata_not_supported' };
}

/** A pull request as returned by its host (`raw`), and in the common format for all hosts (`summary`). */
export interface FetchedPullRequest {
  raw: ProviderRecord;
  summary: NormalizedPullRequest;
}

export interface NormalizedFileChange {
  path: string;
  status: 'added' | 'modified' | 'deleted' | 'renamed' | 'copied' | 'unknown';
  additions: number;
  deletions: number;
  previous_path?: string;
}

export interface NormalizedComment {
  comment_id: number;
  body: string;
  author: string;
  /** Who wrote the comment: a user ("provider_user"), or Vostrel Git itself ("service"). */
  attribution: 'provider_user' | 'service';
  url?: string;
}

/** The result of an operation on a git host. */
export interface RepositoryOperationResult<Data = object> {
  data: Data;
  truncated: boolean;
  next_page?: unknown;
}

export const createUntruncatedResult = <Data>(data: Data): RepositoryOperationResult<Data> => ({
  data,
  truncated: false,
});

const textMember = <Name extends string>(name: Name, value: unknown) =>
  (typeof value === 'string' ? { [name]: value } : {}) as Partial<Record<Name, string>>;

function stateOf({ merged, merged_at, state }: Readonly<Record<string, unknown>>) {
  const normalizedState = merged === true || merged_at ? 'merged' : String(state).toLowerCase();
  if (normalizedState === 'open' || normalizedState === 'closed' || normalizedState === 'merged')
    return normalizedState;
  throw unavailable('The provider PR state is unknown.');
}

const MERGEABILITY = new Map<unknown, 'mergeable' | 'conflicting'>([
  [true, 'mergeable'],
  [false, 'conflicting'],
]);

/**
 * Converts a pull request from a host's REST API to the common format. If `repositoryId` is given, throws an error
 * for a pull request whose head or base belongs to another repository.
 */
export function normalizeRestPr(
  raw: unknown,
  provider: RepositoryProvider,
  repositoryId?: string,
): NormalizedPullRequest {
  const pr = record(raw);
  const head = record(pr.head);
  const base = record(pr.base);
  if (repositoryId !== undefined) {
    const ids = [base, head].map(({ repo }) => String(record(repo).id));
    if (ids.some((id) => id !== repositoryId)) {
      const message = 'The pull request belongs to a different repository.';
      throw new RepositoryFailure('REMOTE_MISMATCH', message);
    }
  }
  const state = stateOf(pr);
  return {
    pr_number: positive(pr.number),
    url: string(pr.html_url ?? pr.url),
    title: string(pr.title),
    state,
    head: string(head.ref),
    base: string(base.ref),
    head_sha: sha(head.sha),
    ...textMember('created_at', pr.created_at),
    ...textMember('updated_at', pr.updated_at),
    metadata:
      provider === 'github'
        ? {
            availability: 'supported',
            draft: pr.draft === true,
            mergeable: MERGEABILITY.get(pr.mergeable) ?? 'unknown',
          }
        : { availability: 'unsupported', reason: 'draft_review_metadata_not_supported' },
  };
}

const FILE_STATES: ReadonlyMap<unknown, NormalizedFileChange['status']> = new Map([
  ['added', 'added'],
  ['modified', 'modified'],
  ['removed', 'deleted'],
  ['deleted', 'deleted'],
  ['renamed', 'renamed'],
  ['copied', 'copied'],
]);

const isAmount = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

/** Converts the list of changed files from a host's REST API to the common format. */
export function normalizeRestFiles(raw: unknown): NormalizedFileChange[] {
  if (!Array.isArray(raw)) throw unavailable('The provider response is incomplete.');
  return raw.map((entry) => {
    const { filename, status, additions, deletions, previous_filename } = record(entry);
    if (!isAmount(additions) || !isAmount(deletions)) {
      throw unavailable('The provider file statistics are incomplete.');
    }
    return {
      path: string(filename),
      status: FILE_STATES.get(status) ?? 'unknown',
      additions,
      deletions,
      ...textMember('previous_path', previous_filename),
    };
  });
}

/** Matches the login names of users on Vostrel Git. They are generated, so the full name is shown instead. */
export const MANAGED_LOGIN = /^vostrel-user-[0-9a-f]{24}$/;

/**
 * Converts a comment from a host's REST API to the common format. `serviceBacked` must be true for comments on Vostrel
 * Git. Their author can be a user or Vostrel Git itself.
 */
export function normalizeRestComment(raw: unknown, serviceBacked = false): NormalizedComment {
  const comment = record(raw);
  const { login, full_name } = record(comment.user);
  const common = { comment_id: positive(comment.id), body: string(comment.body) };
  if (!serviceBacked) {
    return {
      ...common,
      author: string(login),
      attribution: 'provider_user',
      ...textMember('url', comment.html_url),
    };
  }
  // Login names that match `MANAGED_LOGIN` were generated by Vostrel Git for its users. For these users, the full name
  // is used instead. A login name that doesn't match belongs to Vostrel Git itself.
  const userName = MANAGED_LOGIN.test(String(login)) ? getTextOrNull(full_name) : null;
  return {
    ...common,
    author: userName ?? string(login),
    attribution: userName ? 'provider_user' : 'service',
  };
}
