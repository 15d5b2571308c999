/*
 * Reads pull requests, changed files and comments from one repository on Vostrel Git and converts
 * them to the format that is common to all hosts. Requests go through the session's `call`; each
 * pull request in a response then passes through `parsePullRequest`, and each list through
 * `pageOf`. Files and comments are requested only after the pull request itself has been read, so
 * a wrong repository or number ends the operation before the second request. Files or comments
 * that exceed the output limit are either cut and marked as truncated, or refused.
 */
import {
  type FetchedPullRequest,
  type NormalizedComment,
  type NormalizedFileChange,
  type NormalizedPullRequest,
  normalizeRestComment,
  normalizeRestFiles,
  normalizeRestPr,
  type RepositoryOperationResult,
} from '../pull-request-records';
import type { ListPullRequests } from '../repository-adapter';
import { RepositoryFailure } from '../repository-failure';
import { readStringOrEmpty, record, unavailable } from '../response-validation';
import { boundedItems, getJsonSizeInBytes } from '../result-size-limit';
import { validateProductInput } from '../validate-pull-request-input';
import type { ManagedRepositorySession } from './actions';
import { isVostrelGitRepositoryName } from './actions';

interface Page {
  page?: number;
  limit?: number;
}

interface ItemPage {
  items: unknown[];
  truncated: boolean;
  next_page?: unknown;
}

/**
 * Both the number of comments requested when the caller names neither a page nor a limit, and the
 * largest list accepted in a response.
 */
const MOST_COMMENTS = 200;
const PAGE_TOO_LARGE = 'Page exceeds the output limit; reduce --limit.';

/**
 * Checks the envelope of a list response and fails with `refusal` if it doesn't fit. A missing
 * `truncated` is an error rather than false, because a partial list would otherwise pass as a
 * complete one. The entries themselves stay unchecked here; callers normalize them.
 */
function pageOf(response: unknown, refusal: string, most = Number.POSITIVE_INFINITY): ItemPage {
  const { items, truncated, next_page } = record(response);
  if (Array.isArray(items) && items.length <= most && typeof truncated === 'boolean') {
    return { items, truncated, next_page };
  }
  throw unavailable(refusal);
}

/** Reads the pull requests of one repository on Vostrel Git. */
export class ManagedRepositoryReader {
  constructor(protected readonly session: ManagedRepositorySession) {
    if (!isVostrelGitRepositoryName(session.repository)) {
      const message = 'The canonical managed repository is invalid.';
      throw new RepositoryFailure('REPOSITORY_UNAVAILABLE', message);
    }
  }

  protected parsePullRequest(response: unknown): FetchedPullRequest {
    const raw = record(response);
    // Both sides must name the session's repository, so a pull request from a fork is refused even
    // if its base is right.
    const names = [raw.head, raw.base].map((side) => record(record(side).repo).full_name);
    if (names.some((name) => name !== this.session.repository)) {
      const message = 'The pull request belongs to a different managed repository.';
      throw new RepositoryFailure('REMOTE_MISMATCH', message);
    }
    const summary = normalizeRestPr(raw, 'vostrel');
    // The link built by the session replaces the one from the response.
    return { raw, summary: { ...summary, url: this.session.prUrl(summary.pr_number) } };
  }

  async readPullRequest(number: number): Promise<FetchedPullRequest> {
    const pullRequest = this.parsePullRequest(await this.session.call({ action: 'get', number }));
    // Guards against a response that describes another pull request than the one requested.
    if (pullRequest.summary.pr_number === number) return pullRequest;
    throw new RepositoryFailure('ACCESS_DENIED', 'The requested pull request is unavailable.');
  }

  async readFiles(number: number, { page, limit }: Page = {}) {
    await this.readPullRequest(number);
    // Without a page, `limit` isn't sent either, and the host decides how many files it returns.
    const paging = page === undefined ? {} : { page, limit };
    const response = await this.session.call({ action: 'files.list', number, ...paging });
    const { warning } = record(response);
    return {
      ...pageOf(response, 'The managed file list is incomplete.'),
      ...(typeof warning === 'string' && { warning }),
    };
  }

  async listPullRequests(
    input: ListPullRequests & Page = {},
  ): Promise<RepositoryOperationResult<{ pull_requests: NormalizedPullRequest[] }>> {
    // The input comes last so that it overrides the defaults, and the merged query is what gets
    // validated and sent.
    const query = { state: 'open', limit: 100, ...input };
    validateProductInput(query);
    const response = await this.session.call({ action: 'list', ...query });
    const { items, truncated, next_page } = pageOf(response, 'The managed PR list is incomplete.');
    const { state, head, base, limit } = query;
    const matches = items
      .map((item) => this.parsePullRequest(item).summary)
      .filter(
        (pr) =>
          (state === 'open' || state === 'all' || pr.state === state) &&
          (head === undefined || pr.head === head) &&
          (base === undefined || pr.base === base),
      );
    return {
      data: { pull_requests: matches.slice(0, limit) },
      truncated: truncated || matches.length > limit,
      next_page,
    };
  }

  async getPullRequest(input: { pr_number: number; include_comments?: boolean } & Page): Promise<
    RepositoryOperationResult<{
      pull_request: NormalizedPullRequest;
      body: string;
      comments?: NormalizedComment[];
      comments_truncated?: boolean;
    }>
  > {
    validateProductInput(input);
    const { pr_number: number, include_comments, page } = input;
    const { raw, summary } = await this.readPullRequest(number);
    const data = { pull_request: summary, body: readStringOrEmpty(raw.body) };
    // Comments cost another request, so they are read only on demand.
    if (!include_comments) return { data, truncated: false };

    // Precedence is the caller's limit, then 200 for a call without a page, then 50 for a call
    // with one.
    const limit = input.limit ?? (page === undefined ? MOST_COMMENTS : 50);
    const response = await this.session.call({
      action: 'comments.list',
      number,
      limit,
      ...(page !== undefined && { page }),
    });
    const refusal = 'The managed discussion is incomplete.';
    const { items, truncated, next_page } = pageOf(response, refusal, MOST_COMMENTS);
    const comments = items.map((item) => normalizeRestComment(item, true));
    // The pull request's own size counts towards the limit too. Comments are refused as a whole
    // instead of cut.
    if (boundedItems(comments, getJsonSizeInBytes(data)).truncated)
      throw unavailable(PAGE_TOO_LARGE);
    return { data: { ...data, comments, comments_truncated: truncated }, truncated, next_page };
  }

  async getPullRequestChanges(
    input: { pr_number: number; format?: 'files' | 'patch' } & Page,
  ): Promise<
    RepositoryOperationResult<{ pr_number: number; format: 'files'; files: NormalizedFileChange[] }>
  > {
    // Refused before validation and before any request to the host.
    if (input.format === 'patch') {
      throw new RepositoryFailure('NOT_SUPPORTED', 'Managed patches are not implemented.');
    }
    validateProductInput(input);
    const { pr_number } = input;
    const { items, truncated, next_page } = await this.readFiles(pr_number, input);
    const bounded = boundedItems(normalizeRestFiles(items));
    // Cutting a requested page would lose entries, because `next_page` continues after the full
    // page. Without a page, the list is cut and marked as truncated instead.
    if (input.page !== undefined && bounded.truncated) throw unavailable(PAGE_TOO_LARGE);
    return {
      data: { pr_number, format: 'files', files: bounded.items },
      truncated: truncated || bounded.truncated,
      next_page,
    };
  }
}
