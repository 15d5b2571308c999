/*
 * Turns the untyped records that a git host returns for pull requests into the typed summaries,
 * details and file lists of the contract. Small helpers read each field defensively, so a missing
 * or mistyped text or number becomes an empty string, null or 0 instead of an exception. The
 * callers pass in the function that fetches a record; the code here decides how often to call it,
 * how many calls run at once and what a failed call means for the result.
 */
import { setTimeout } from 'node:timers/promises';
import { MANAGED_LOGIN } from 'vostrel-sidecar-runtime/repository/pull-request-records';
import type { ProviderRecord } from 'vostrel-sidecar-runtime/repository/response-validation';
import { isRecord } from '../../../../../base/common/is-record';
import { mapWithConcurrency } from '../../../../../base/common/map-with-concurrency';
import { getTextOrNull } from '../../../../../base/common/non-empty-text';
import type {
  RepositoryPullRequestDetails,
  RepositoryPullRequestFile,
  RepositoryPullRequestSummary,
} from '../../contract/pull-requests';

const text = (value: unknown): string => getTextOrNull(value) ?? '';
const textOrNull = (value: unknown): string | null => getTextOrNull(value) ?? null;
const count = (value: unknown): number => (typeof value === 'number' ? value : 0);
/**
 * Lets nested fields such as `user.login` be read without checks: a parent that is no record gives
 * undefined, which the helpers above turn into a default.
 */
const within = (value: unknown, key: string): unknown => (isRecord(value) ? value[key] : undefined);

/**
 * A merge outranks the host's own state. A record with `state: 'closed'` and a filled `merged_at`
 * gives 'merged', even if `merged` itself is absent.
 */
const stateOf = ({ merged, merged_at, state }: ProviderRecord): string =>
  merged === true || merged_at ? 'merged' : text(state);

function authorOf({ user }: ProviderRecord): string | null {
  const login = textOrNull(within(user, 'login'));
  const name = textOrNull(within(user, 'full_name'));
  // The full name replaces the login only if both exist and the login matches the managed pattern.
  // Otherwise the login is shown, or null if there is none.
  return login && name && MANAGED_LOGIN.test(login) ? name : login;
}

/**
 * Spreading `false` adds nothing, so `urlAliases` is absent, not undefined or empty, when the
 * record has no array of aliases.
 */
const summaryOf = (pr: ProviderRecord): RepositoryPullRequestSummary => ({
  number: count(pr.number),
  url: text(pr.html_url) || text(pr.url),
  ...(Array.isArray(pr.url_aliases) && { urlAliases: pr.url_aliases }),
  title: text(pr.title),
  state: stateOf(pr),
  updatedAt: text(pr.updated_at),
  author: authorOf(pr),
  authorEmail: textOrNull(within(pr.user, 'email')),
  avatarUrl: textOrNull(within(pr.user, 'avatar_url')),
});

/**
 * Unlike a summary, the details fill in a placeholder for a missing title or author. `mergeable`
 * keeps three values: null means that the host has given no answer, which must not be confused
 * with false.
 */
const detailsOf = (pr: ProviderRecord): RepositoryPullRequestDetails => ({
  title: text(pr.title) || 'Pull request',
  body: text(pr.body),
  state: stateOf(pr),
  author: authorOf(pr) ?? 'Unknown author',
  authorEmail: textOrNull(within(pr.user, 'email')),
  avatarUrl: textOrNull(within(pr.user, 'avatar_url')),
  additions: count(pr.additions),
  deletions: count(pr.deletions),
  mergeable: typeof pr.mergeable === 'boolean' ? pr.mergeable : null,
  mergeableState: textOrNull(pr.mergeable_state),
  baseBranch: textOrNull(within(pr.base, 'ref')),
  headBranch: textOrNull(within(pr.head, 'ref')),
  headSha: textOrNull(within(pr.head, 'sha')),
  fileCount: count(pr.changed_files),
});

/**
 * Counts the first read too: three reads with two pauses of 250 ms add at most 500 ms of waiting
 * to the time of the reads.
 */
const DETAILS_READS = 3;
const DETAILS_PAUSE_MS = 250;

/** Returns whether the git host is still checking if the pull request can be merged. */
const isMergeabilityPending = (pr: ProviderRecord): boolean =>
  stateOf(pr) === 'open' && (typeof pr.mergeable !== 'boolean' || pr.mergeable_state === 'unknown');

/**
 * Reads the details of a pull request. If its host is still checking whether it can be merged, waits a moment for the
 * result.
 */
export async function readPullRequestDetails(
  readPullRequest: () => Promise<ProviderRecord>,
): Promise<RepositoryPullRequestDetails> {
  let pr = await readPullRequest();
  // Starts at 1 because one read is already done. If the answer is still pending after the last
  // read, that record is used as it is. A repeated read that fails rejects the whole call,
  // although an earlier one succeeded.
  for (let read = 1; read < DETAILS_READS && isMergeabilityPending(pr); read += 1) {
    await setTimeout(DETAILS_PAUSE_MS);
    pr = await readPullRequest();
  }
  return detailsOf(pr);
}

/**
 * Two words for a deletion lead to the same status. A status without an entry here, such as
 * 'renamed', is reported as 'modified'.
 */
const STATUS = new Map([
  ['added', 'added'],
  ['removed', 'deleted'],
  ['deleted', 'deleted'],
] as const);

export function parsePullRequestFiles(items: readonly unknown[]): RepositoryPullRequestFile[] {
  const files: RepositoryPullRequestFile[] = [];
  // Items that are no records are dropped here, and those without a file name below, so the result
  // can be shorter than the input.
  for (const { filename, status, additions, deletions, patch } of items.filter(isRecord)) {
    const path = getTextOrNull(filename);
    if (!path) continue;
    // The cast on `status` only satisfies the map's key type. At run time the value can be
    // anything, and an unknown one simply finds no entry.
    files.push({
      path,
      status: STATUS.get(status as 'added') ?? 'modified',
      additions: count(additions),
      deletions: count(deletions),
      patch: text(patch),
    });
  }
  return files;
}

const AT_ONCE = 4;

/** Reads several pull requests, each only once. If one can't be read, the others are still returned. */
export async function readPullRequestSummaries(
  numbers: readonly number[],
  readPullRequest: (number: number) => Promise<ProviderRecord>,
) {
  // Keeps the order of first appearance: [7, 7, 9] becomes [7, 9]. The positions matter, because
  // `failedNumbers` below matches each number with the summary at the same index.
  const uniqueNumbers = [...new Set(numbers)];
  // A record that carries another number than the one asked for counts as failed, just like a
  // rejected read. The second handler covers only the read itself; an exception thrown while
  // building the summary would still reject the whole call.
  const summaries = await mapWithConcurrency(AT_ONCE, uniqueNumbers, (number) =>
    readPullRequest(number).then(
      (pr) => (pr.number === number ? summaryOf(pr) : null),
      () => null,
    ),
  );
  // `success` stays true even if no pull request could be read, so callers have to look at
  // `failedNumbers`. If 9 fails in the example above, the result holds the summary of 7 and
  // `failedNumbers` is [9].
  return {
    success: true as const,
    pullRequests: summaries.filter((summary) => summary !== null),
    failedNumbers: uniqueNumbers.filter((_number, index) => summaries[index] === null),
    truncated: false as const,
  };
}
