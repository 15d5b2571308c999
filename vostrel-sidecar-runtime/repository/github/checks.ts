/*
 * Collects the CI checks of a pull request's head commit from GitHub's GraphQL API and condenses
 * them into one state for the required checks and one for all of them. readGitHubCi loops over the
 * pages: each is verified against the expected repository and head, and its nodes are converted to
 * a common format and stored by id. The states are computed only after the last page. Since a
 * merge can depend on them, contradictory or incomplete pages raise an error instead of giving a
 * partial result.
 */
import { isCommitId } from '../../../base/common/commit-id';
import { RepositoryFailure } from '../repository-failure';
import {
  type ProviderRecord,
  positive,
  record,
  sha,
  string,
  unavailable,
} from '../response-validation';
import type { GitHubRepositoryHttp } from './http';

const FAILING = ['failure', 'cancelled', 'timed_out', 'action_required', 'stale'] as const;
/**
 * Skipped and neutral checks don't count against a commit, so they pass like successful ones.
 */
const PASSING = ['success', 'skipped', 'neutral'] as const;
/**
 * The words are GitHub's conclusions in lower case, which lets stateOfRun find a conclusion by
 * converting its case.
 */
const STATES = [...FAILING, ...PASSING, 'pending', 'unknown'] as const;
const WAITING: readonly unknown[] = ['IN_PROGRESS', 'PENDING', 'QUEUED', 'REQUESTED', 'WAITING'];

type CheckState = (typeof STATES)[number];
type CiState = 'none' | 'failed' | 'unknown' | 'pending' | 'passed';

interface CiCheck {
  name: string;
  state: CheckState;
  required: boolean;
  /**
   * Null for commit statuses, and for check runs that don't belong to a workflow run.
   */
  run_id: number | null;
  url?: string;
}

/** The CI checks of a pull request's head commit. */
export interface CiSnapshot {
  pr_number: number;
  head_sha: string;
  /**
   * Taken after the last page has been read, as an ISO 8601 time in UTC.
   */
  checked_at: string;
  /**
   * The state of the checks that must pass before a merge. `missing` contains the names of those that GitHub doesn't
   * list for this commit.
   */
  required: { state: CiState; missing: string[] };
  /**
   * Includes the optional checks, so it can be failed while the required state is passed.
   */
  overall: { state: CiState };
  checks: CiCheck[];
}

/**
 * With 100 checks per page in the query below, 10 pages hold exactly the 1000 checks allowed.
 */
const MOST_PAGES = 10;
const MOST_CHECKS = 1000;

/**
 * Every page asks for the head and base again, so a change between two requests is noticed.
 * `isRequired` needs the pull request number because whether a check is required depends on the
 * pull request, not on the commit alone.
 */
const QUERY = `query RepositoryCI($owner: String!, $name: String!, $pr: Int!, $head: String!, $cursor: String) {
  repository(owner: $owner, name: $name) {
    databaseId
    pullRequest(number: $pr) { headRefOid baseRefName }
    object(expression: $head) {
      __typename
      ... on Commit {
        oid
        statusCheckRollup {
          contexts(first: 100, after: $cursor) {
            totalCount
            pageInfo { hasNextPage endCursor }
            nodes {
              __typename
              ... on CheckRun {
                id name status conclusion detailsUrl
                isRequired(pullRequestNumber: $pr)
                checkSuite { workflowRun { databaseId } }
              }
              ... on StatusContext {
                id context state targetUrl
                isRequired(pullRequestNumber: $pr)
              }
            }
          }
        }
      }
    }
  }
}`;

const incomplete = () => unavailable('CI pagination is incomplete.');

/**
 * Commit statuses have their own vocabulary, different from that of check runs. A word that isn't
 * listed becomes `unknown` in readCheck.
 */
const STATUS_STATES = new Map<unknown, CheckState>([
  ['SUCCESS', 'success'],
  ['FAILURE', 'failure'],
  ['ERROR', 'failure'],
  ['PENDING', 'pending'],
  ['EXPECTED', 'pending'],
]);

/**
 * A waiting run is pending whatever its conclusion says. For a completed run the conclusion
 * decides, so TIMED_OUT becomes `timed_out`, while a conclusion that isn't listed, such as NEW,
 * becomes `unknown`.
 */
function stateOfRun({ status, conclusion }: ProviderRecord): CheckState {
  if (WAITING.includes(status)) return 'pending';
  // A status that is neither waiting nor completed gives an empty word. That matches no state, so
  // the result is `unknown`.
  const word = status === 'COMPLETED' ? String(conclusion).toLowerCase() : '';
  // This conclusion has no state of its own. Without this line it would count as unknown instead
  // of failed.
  if (word === 'startup_failure') return 'failure';
  return STATES.find((state) => state === word) ?? 'unknown';
}

function runIdOf({ checkSuite }: ProviderRecord): number | null {
  const { workflowRun } = record(checkSuite);
  return workflowRun === null ? null : positive(record(workflowRun).databaseId);
}

/** Returns the URL if it is safe to open, and undefined otherwise. */
function addressOf(value: unknown): string | undefined {
  const url = typeof value === 'string' && URL.canParse(value) ? new URL(value) : null;
  // Accepts https only, and no address that carries a user name or password.
  const isPlain = url?.protocol === 'https:' && !url.username && !url.password;
  return isPlain ? url.href : undefined;
}

/** Converts a CI check from GitHub's API to the common format. */
function readCheck(node: unknown): { id: string; check: CiCheck } {
  const checkRecord = record(node);
  const { __typename: type, isRequired: required, detailsUrl, targetUrl } = checkRecord;
  if (type !== 'CheckRun' && type !== 'StatusContext') {
    throw unavailable('The CI check type is unsupported.');
  }
  // Treating a missing value as false would turn a required check into an optional one.
  if (typeof required !== 'boolean') throw unavailable('CI interpretation is incomplete.');
  const isRun = type === 'CheckRun';
  // The query asks for `detailsUrl` on check runs and `targetUrl` on commit statuses, so at most
  // one of them is present.
  const url = addressOf(detailsUrl ?? targetUrl);
  const check: CiCheck = {
    name: string(isRun ? checkRecord.name : checkRecord.context),
    state: isRun ? stateOfRun(checkRecord) : (STATUS_STATES.get(checkRecord.state) ?? 'unknown'),
    run_id: isRun ? runIdOf(checkRecord) : null,
    required,
    ...(url && { url }),
  };
  return { id: string(checkRecord.id), check };
}

/**
 * The worst state wins, in the order failed, unknown, pending, passed. One success, one pending
 * check and one failure give failed. An empty list gives none, so that the absence of checks isn't
 * mistaken for success.
 */
function aggregate(checks: readonly CiCheck[]): CiState {
  const has = (...states: readonly CheckState[]) =>
    checks.some(({ state }) => states.includes(state));
  if (checks.length === 0) return 'none';
  if (has(...FAILING)) return 'failed';
  if (has('unknown')) return 'unknown';
  return has('pending') ? 'pending' : 'passed';
}

/** Evaluates the required checks. `names` are the checks that the branch requires, or null if they are unknown. */
function evaluateRequired(checks: readonly CiCheck[], names: readonly string[] | null) {
  const required = checks.filter((check) => check.required);
  // Looks only at checks marked as required. An optional check with the same name doesn't satisfy
  // the requirement.
  const isReported = (name: string) => required.some((check) => check.name === name);
  // The set removes repeated names, so each missing check is listed once.
  const missing = [...new Set(names ?? [])].filter((name) => !isReported(name));

  // Without the names it can't be ruled out that a check is missing, so the state is unknown even
  // if the reported checks have passed.
  let state: CiState = names ? aggregate(required) : 'unknown';
  const isDecided = state === 'failed' || state === 'unknown';
  // GitHub's responses contradict each other if the branch requires no checks, but the pull request lists required
  // checks. In that case, trust neither.
  const isContradictory = names?.length === 0 && required.length > 0;
  // Failed and unknown are kept as they are. Otherwise a missing check turns none or passed into
  // pending: if "a" and "b" are required and only "a" has reported success, the commit is still
  // waiting for "b".
  if (!isDecided && isContradictory) state = 'unknown';
  else if (!isDecided && missing.length > 0) state = 'pending';
  return { state, missing };
}

interface Page {
  baseRefName: string;
  contexts: ProviderRecord | null;
}

/** Reads a page of CI checks. Throws an error if it isn't about the expected repository and head commit. */
function readPage(response: ProviderRecord, repositoryId: string, head: string): Page {
  const repository = record(response.repository);
  const pullRequest = record(repository.pullRequest);
  const commit = record(repository.object);
  // GitHub returns the id as a number and the session holds it as a string, so it is converted
  // before the comparison.
  if (String(repository.databaseId) !== repositoryId) {
    const message = 'The canonical repository identity changed.';
    throw new RepositoryFailure('REMOTE_MISMATCH', message);
  }
  const observed_head = sha(pullRequest.headRefOid);
  // The error carries the new head, so the caller can see which commit replaced the expected one.
  if (observed_head !== head) {
    const message = 'The PR head changed during CI inspection.';
    throw new RepositoryFailure('HEAD_CHANGED', message, { observed_head });
  }
  // The checks come from this object and not from the pull request, so its commit id has to be
  // verified separately.
  if (commit.__typename !== 'Commit' || !isCommitId(commit.oid) || commit.oid !== head) {
    throw unavailable('The CI commit could not be verified.');
  }
  // Null means that GitHub has no checks for the commit, which is a valid result and not an error.
  const { statusCheckRollup: rollup } = commit;
  return {
    baseRefName: string(pullRequest.baseRefName),
    contexts: rollup === null ? null : record(record(rollup).contexts),
  };
}

/**
 * Reads all CI checks of a commit. Throws an error if the pull request or the list of checks changes in the meantime.
 */
export async function readGitHubCi(
  http: GitHubRepositoryHttp,
  number: number,
  head: string,
  readRequired: (base: string) => Promise<string[] | null>,
): Promise<CiSnapshot> {
  const { fullName, repositoryId } = http.session;
  const [owner, name] = fullName.split('/');
  const checks = new Map<string, CiCheck>();
  // Starts with null, the cursor of the first page. Later cursors are added so that a repeated one
  // is recognized.
  const cursors = new Set<unknown>([null]);
  let cursor: string | null = null;
  let total: unknown;
  let first: { base: string; names: string[] | null } | undefined;
  for (let page = 0; ; page += 1) {
    const variables = { owner, name, pr: number, head, cursor };
    const response = await http.graphql(QUERY, variables);
    const { baseRefName, contexts } = readPage(response, repositoryId, head);
    // The right-hand side runs on the first page only, so the required names are read once. They
    // apply to this base branch, which is why a different base on a later page is an error.
    first ??= { base: baseRefName, names: await readRequired(baseRefName) };
    if (first.base !== baseRefName) {
      const message = 'The PR base changed during CI inspection.';
      throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
    }
    if (!contexts) {
      // Having no checks is plausible only on the first page. Later it means that the list
      // disappeared while it was being read.
      if (page > 0) throw unavailable('CI pagination changed during inspection.');
      total = 0;
      break;
    }
    const { nodes, totalCount, pageInfo } = contexts;
    const { hasNextPage, endCursor } = record(pageInfo);
    // The first page sets the total, and later pages must report the same number.
    total ??= totalCount;
    const isCount = Number.isSafeInteger(totalCount) && Number(totalCount) >= 0;
    const isWhole = isCount && Number(totalCount) <= MOST_CHECKS && totalCount === total;
    if (!Array.isArray(nodes) || typeof hasNextPage !== 'boolean' || !isWhole) throw incomplete();
    for (const node of nodes) {
      const { id, check } = readCheck(node);
      // Storing the check again would hide that the pages overlap, and an overlap suggests that
      // the list shifted between requests.
      if (checks.has(id)) throw unavailable('CI pagination repeated a check.');
      checks.set(id, check);
    }
    if (!hasNextPage) break;
    // A cursor that was used before would fetch the same page again, so it ends the reading with
    // an error.
    const isNew = typeof endCursor === 'string' && endCursor !== '' && !cursors.has(endCursor);
    // Pages are counted from 0, so this fails when the tenth page still announces another one.
    if (!isNew || page === MOST_PAGES - 1) throw incomplete();
    cursors.add(endCursor);
    cursor = endCursor;
  }
  const allChecks = [...checks.values()];
  // Catches a list that ends early, such as one check where GitHub announced two. A commit without
  // a rollup passes with 0 on both sides.
  if (allChecks.length !== total) throw incomplete();
  return {
    pr_number: number,
    head_sha: head,
    checked_at: new Date().toISOString(),
    required: evaluateRequired(allChecks, first.names),
    overall: { state: aggregate(allChecks) },
    checks: allChecks,
  };
}
