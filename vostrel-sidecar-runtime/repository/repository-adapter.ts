/*
 * Defines what can be done with pull requests independently of the git host, with the inputs and
 * results of each operation. Most operations wrap their data in `RepositoryOperationResult`, which
 * also says whether it was truncated. The two `read` methods return the host's own records for
 * callers that need them.
 */
import type {
  FetchedPullRequest,
  NormalizedComment,
  NormalizedPullRequest,
  RepositoryOperationResult,
} from './pull-request-records';
import type { CiObservation } from './repository-failure';

/**
 * Omitted filters don't restrict the list, but an omitted state or limit may get a default: on
 * Vostrel Git, "open" and 100.
 */
export interface ListPullRequests {
  state?: string;
  head?: string;
  base?: string;
  limit?: number;
}

export interface CreatePullRequest {
  head: string;
  base: string;
  title: string;
  body: string;
  draft?: boolean;
}

export interface CreatedPullRequest {
  pr_number: number;
  url: string;
  head: string;
  base: string;
  head_sha: string;
  /** "reused" if the pull request already existed. */
  disposition: 'created' | 'reused';
}

export interface UpdatePullRequest {
  pr_number: number;
  title?: string;
  body?: string;
}

/**
 * The result has both title and body, even if the update contained only one of them.
 */
export type UpdatedPullRequest = Required<UpdatePullRequest>;

export interface MergedPullRequest {
  pr_number: number;
  head_sha: string;
  state: 'merged';
  merge_commit_sha: string;
  ci: CiObservation;
}

/** Gives access to the pull requests of a repository, on GitHub or on Vostrel Git. */
export interface RepositoryAdapter {
  readPullRequest(number: number): Promise<FetchedPullRequest>;
  /**
   * The items are raw entries from the host; `normalizeRestFiles` converts them.
   */
  readFiles(number: number): Promise<{ items: unknown[]; truncated: boolean }>;
  /** Posts a comment with the findings of Vostrel's code review, or replaces the earlier one. */
  writeFindings(number: number, body: string, commentId?: number): Promise<unknown>;
  listPullRequests(
    input: ListPullRequests,
  ): Promise<RepositoryOperationResult<{ pull_requests: NormalizedPullRequest[] }>>;
  getPullRequest(input: {
    pr_number: number;
    include_comments?: boolean;
  }): Promise<RepositoryOperationResult<{ comments?: NormalizedComment[] }>>;
  createPullRequest(
    input: CreatePullRequest,
  ): Promise<RepositoryOperationResult<CreatedPullRequest>>;
  updatePullRequest(
    input: UpdatePullRequest,
  ): Promise<RepositoryOperationResult<UpdatedPullRequest>>;
  setPullRequestDraft(input: {
    pr_number: number;
    draft: boolean;
  }): Promise<RepositoryOperationResult>;
  mergePullRequest(input: {
    pr_number: number;
    /**
     * The head commit that the caller means to merge. If the actual one differs, `observed_head`
     * in the failure's detail can name it.
     */
    expected_head: string;
  }): Promise<RepositoryOperationResult<MergedPullRequest>>;
}
