/*
 * Reads pull requests, their files, comments and CI state from GitHub and converts the responses
 * to the common record format. The reads that answer a command validate their input first, then
 * cut the result to a size limit and report any cut as `truncated`. The list comes from GraphQL,
 * whereas single pull requests, files and comments come from REST. Files, comments and patches are
 * fetched only after the pull request itself has been read, because that read confirms its number
 * and repository. Long results are collected page by page, up to a fixed number of pages.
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
import {
  type ProviderRecord,
  readStringOrEmpty,
  record,
  unavailable,
} from '../response-validation';
import { boundedItems, boundedPatch, getJsonSizeInBytes } from '../result-size-limit';
import { validateProductInput } from '../validate-pull-request-input';
import { type CiSnapshot, readGitHubCi } from './checks';
import type { GitHubRepositoryHttp } from './http';
import type { GitHubRepositoryPolicy } from './merge-policy';

/**
 * Number of items per REST page, which is also the most that GitHub allows. The page loops take a
 * page with fewer items as the last one, so requests and checks must use the same value.
 */
const PAGE = 100;
/**
 * Ten pages of 100 items let `walkFiles` see up to 1,000 changed files.
 */
const MOST_FILE_PAGES = 10;
const MOST_COMMENT_PAGES = 2;
const LARGEST_LIST_PAGE = 50;
/**
 * With at most 50 nodes per page, a list examines up to 500 pull requests. Those from other
 * repositories use up this allowance too, although they are left out of the result.
 */
const MOST_LIST_PAGES = 10;

/**
 * The order matters: `list` keeps the first `limit` items, so sorting by update time in descending
 * order makes a cut drop the oldest activity.
 */
const LIST = `query RepositoryPrList($owner: String!, $name: String!, $first: Int!, $after: String, $states: [PullRequestState!], $head: String, $base: String) {
  repository(owner: $owner, name: $name) {
    databaseId
    pullRequests(first: $first, after: $after, states: $states, headRefName: $head, baseRefName: $base, orderBy: { field: UPDATED_AT, direction: DESC }) {
      nodes {
        number url title state headRefName baseRefName headRefOid createdAt updatedAt isDraft
        headRepository { databaseId }
      }
      pageInfo { hasNextPage endCursor }
    }
  }
}`;

interface Listed {
  pull_requests: NormalizedPullRequest[];
  /**
   * True if there may be more matching pull requests than the list contains.
   */
  truncated: boolean;
}

/**
 * Converts a pull request from GitHub's GraphQL API to the common format. Returns null if its branch belongs to
 * another repository.
 */
function readListed(node: unknown, repositoryId: string): NormalizedPullRequest | null {
  const pr = record(node);
  // An absent field means a broken response. Null is a valid answer, for example after a fork was
  // deleted, and only leaves this pull request out.
  if (pr.headRepository === undefined) throw unavailable('The provider response is incomplete.');
  if (pr.headRepository === null) return null;
  const repo = { id: record(pr.headRepository).databaseId };
  // GraphQL returns `databaseId` as a number, but the session's ID is a string.
  if (String(repo.id) !== repositoryId) return null;
  // GraphQL states are in upper case, so "MERGED" becomes "merged", which also sets `merged`
  // below.
  const state = String(pr.state).toLowerCase();
  // Imitates the shape of a REST response so that one function normalizes both. The base
  // repository can be filled in from the session, because `list` has already compared the ID of
  // the queried repository with it.
  const raw = {
    number: pr.number,
    html_url: pr.url,
    title: pr.title,
    state,
    merged: state === 'merged',
    draft: pr.isDraft,
    created_at: pr.createdAt,
    updated_at: pr.updatedAt,
    head: { ref: pr.headRefName, sha: pr.headRefOid, repo },
    base: { ref: pr.baseRefName, repo: { id: repositoryId } },
  };
  return normalizeRestPr(raw, 'github', repositoryId);
}

/** Reads the pull requests of one repository on GitHub. */
export class GitHubRepositoryReader {
  constructor(
    protected readonly http: GitHubRepositoryHttp,
    protected readonly policy: GitHubRepositoryPolicy,
  ) {}

  /**
   * Returns the raw record along with the summary, because callers need fields that the summary
   * lacks, such as the body.
   */
  async readPullRequest(number: number): Promise<FetchedPullRequest> {
    const raw = record(await this.http.json(this.pathOf(number)));
    const summary = normalizeRestPr(raw, 'github', this.http.session.repositoryId);
    if (summary.pr_number === number) return { raw, summary };
    const message = 'The provider returned a different pull request.';
    throw new RepositoryFailure('ACCESS_DENIED', message);
  }

  /**
   * Returns GitHub's own file records instead of normalized ones, within the same page and size
   * limits as `getPullRequestChanges`.
   */
  readFiles(number: number): Promise<{ items: unknown[]; truncated: boolean }> {
    return this.walkFiles(number, (page) => page);
  }

  async listPullRequests(
    input: ListPullRequests,
  ): Promise<RepositoryOperationResult<{ pull_requests: NormalizedPullRequest[] }>> {
    // The input comes last so that it overrides the defaults. A key that is explicitly undefined
    // overrides them too, in which case the defaults of `list` apply.
    const query = { state: 'open', limit: PAGE, ...input };
    validateProductInput(query);
    const { truncated, ...data } = await this.list(query);
    return { data, truncated };
  }

  async getPullRequest(input: { pr_number: number; include_comments?: boolean }): Promise<
    RepositoryOperationResult<{
      pull_request: NormalizedPullRequest;
      body: string;
      comments?: NormalizedComment[];
      comments_truncated?: boolean;
    }>
  > {
    validateProductInput(input);
    const { pr_number: number, include_comments } = input;
    const { raw, summary } = await this.readPullRequest(number);
    const data = { pull_request: summary, body: readStringOrEmpty(raw.body) };
    if (!include_comments) return { data, truncated: false };
    // The comments share one size limit with the summary and the body, so the size of those is
    // reserved first.
    const { comments, truncated } = await this.readComments(number, getJsonSizeInBytes(data));
    // The flag is repeated inside the data to show that it was the comments that were cut.
    return { data: { ...data, comments, comments_truncated: truncated }, truncated };
  }

  async getPullRequestChanges(input: {
    pr_number: number;
    format?: 'files' | 'patch';
  }): Promise<
    RepositoryOperationResult<
      | { pr_number: number; format: 'files'; files: NormalizedFileChange[] }
      | { pr_number: number; format: 'patch'; patch: string }
    >
  > {
    validateProductInput(input);
    const { pr_number, format } = input;
    if (format === 'patch') {
      // The patch is plain text without a repository ID to check, so this read confirms the pull
      // request before the patch is fetched. Its result isn't needed.
      await this.readPullRequest(pr_number);
      const text = await this.http.text(this.pathOf(pr_number), 'application/vnd.github.patch');
      const { patch, truncated } = boundedPatch(text);
      return { data: { pr_number, format, patch }, truncated };
    }
    const { items: files, truncated } = await this.walkFiles(pr_number, normalizeRestFiles);
    return { data: { pr_number, format: 'files', files }, truncated };
  }

  async checkCi(input: {
    pr_number: number;
    expected_head: string;
  }): Promise<RepositoryOperationResult<CiSnapshot>> {
    validateProductInput(input);
    const ci = await this.readCi(input.pr_number, input.expected_head);
    const missing = boundedItems(ci.required.missing);
    // Missing required checks are fitted in first, and the list of all checks gets the space that
    // remains.
    const checks = boundedItems(ci.checks, getJsonSizeInBytes(missing.items));
    const required = { ...ci.required, missing: missing.items };
    return {
      data: { ...ci, required, checks: checks.items },
      truncated: missing.truncated || checks.truncated,
    };
  }

  /**
   * This is an arrow function so that it keeps `this` if it is passed on as a callback.
   */
  protected readCi = (number: number, head: string): Promise<CiSnapshot> =>
    readGitHubCi(this.http, number, head, this.policy.requiredChecks);

  protected pathOf = (number: number) => `${this.http.repositoryPath}/pulls/${number}`;
  /**
   * GitHub treats each pull request as an issue with the same number and keeps its general
   * discussion there.
   */
  protected issueOf = (number: number) => `${this.http.repositoryPath}/issues/${number}`;

  /**
   * Returns pull requests, starting with the most recently updated one. Those from other repositories are left out.
   */
  protected async list({
    state = 'open',
    limit = PAGE,
    head,
    base,
  }: ListPullRequests): Promise<Listed> {
    const { fullName, repositoryId } = this.http.session;
    const [owner, name] = fullName.split('/');
    // Requests one more than needed, because an extra item proves that the list goes on. A limit
    // of 20 requests 21, while a limit of 100 is capped at 50 per page.
    const first = Math.min(limit + 1, LARGEST_LIST_PAGE);
    const states = state === 'all' ? ['OPEN', 'CLOSED', 'MERGED'] : [state.toUpperCase()];
    const pullRequests: NormalizedPullRequest[] = [];
    let after: string | null = null;
    let isWhole = false;
    // Continues until there are more than `limit` items. With a limit of 100 and two full pages of
    // 50, a third page is still read to learn whether anything follows.
    for (let page = 0; page < MOST_LIST_PAGES && pullRequests.length <= limit; page += 1) {
      const variables = { owner, name, first, after, states, head, base };
      const repository = record((await this.http.graphql(LIST, variables)).repository);
      // Checked for each page, since the name could lead to a different repository between two
      // requests.
      if (String(repository.databaseId) !== repositoryId) {
        const message = 'The repository list identity changed.';
        throw new RepositoryFailure('REMOTE_MISMATCH', message);
      }
      const { nodes, pageInfo } = record(repository.pullRequests);
      const { hasNextPage, endCursor } = record(pageInfo);
      if (!Array.isArray(nodes) || nodes.length > first || typeof hasNextPage !== 'boolean') {
        throw unavailable('The provider list is incomplete.');
      }
      const pagePullRequests = nodes
        .map((node) => readListed(node, repositoryId))
        .filter((pr) => pr !== null);
      if (state !== 'all' && pagePullRequests.some((pr) => pr.state !== state)) {
        throw unavailable('The provider returned an unrelated PR state.');
      }
      // Without a filter, each value is compared with itself and therefore matches.
      const hasOtherBranches = (pr: NormalizedPullRequest) =>
        pr.head !== (head ?? pr.head) || pr.base !== (base ?? pr.base);
      if (pagePullRequests.some(hasOtherBranches)) {
        throw unavailable('The provider returned an unrelated PR filter.');
      }
      pullRequests.push(...pagePullRequests);
      // Stays false if the loop ends because of the page limit or because enough items were found.
      isWhole = !hasNextPage;
      if (isWhole) break;
      // A repeated cursor would return the same page again and duplicate its items.
      if (typeof endCursor !== 'string' || !endCursor || endCursor === after) {
        throw unavailable('The provider list cursor is incomplete.');
      }
      after = endCursor;
    }
    // For example, with a limit of 2 and three items found, two are returned and `truncated` is
    // true.
    const { items, truncated } = boundedItems(pullRequests.slice(0, limit));
    return {
      pull_requests: items,
      truncated: truncated || !isWhole || pullRequests.length > limit,
    };
  }

  /**
   * Collects changed files page by page and converts each page with `read`.
   */
  private async walkFiles<Item>(
    number: number,
    read: (page: unknown[]) => Item[],
  ): Promise<{ items: Item[]; truncated: boolean }> {
    await this.readPullRequest(number);
    let items: Item[] = [];
    for (let page = 1; page <= MOST_FILE_PAGES; page += 1) {
      const path = `${this.pathOf(number)}/files?per_page=${PAGE}&page=${page}`;
      const pageItems = await this.readPage(path, 'The changed-files response is incomplete.');
      // Measures all items so far together, so that the size limit applies to the whole result and
      // not to each page.
      const bounded = boundedItems([...items, ...read(pageItems)]);
      items = bounded.items;
      // Counts the items as received, because `read` may return a different number. With 130
      // files, the second page has 30 items and ends the loop.
      if (bounded.truncated || pageItems.length < PAGE) return bounded;
    }
    // Ten full pages were read, so there may be more files.
    return { items, truncated: true };
  }

  private async readComments(number: number, reserved: number) {
    const comments: NormalizedComment[] = [];
    for (let page = 1; page <= MOST_COMMENT_PAGES; page += 1) {
      const path = `${this.issueOf(number)}/comments?per_page=${PAGE}&page=${page}`;
      const pageComments = await this.readPage(path, 'The discussion response is incomplete.');
      const all = [...comments, ...pageComments.map((comment) => normalizeRestComment(comment))];
      const { items, truncated } = boundedItems(all, reserved);
      // Replaces the contents of the array with the items that fit, including those from earlier
      // pages.
      comments.splice(0, comments.length, ...items);
      if (truncated || pageComments.length < PAGE) return { comments, truncated };
    }
    return { comments, truncated: true };
  }

  /**
   * Rejects anything but a list of at most `PAGE` items. The items themselves are not checked
   * here.
   */
  private async readPage(path: string, refusal: string): Promise<ProviderRecord[]> {
    const pageItems = await this.http.json(path);
    if (Array.isArray(pageItems) && pageItems.length <= PAGE) return pageItems;
    throw unavailable(refusal);
  }
}
