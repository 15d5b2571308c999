/*
 * Sends pull request operations to a conversation's host and turns the untyped responses into
 * checked objects. Each method of `branchPullRequest` names an operation and a reader, and
 * `callHost` runs the first and applies the second. The readers share `readPullRequest`, which
 * rejects a pull request without its required fields. An error from `runHostOperation` becomes an
 * object with `success: false`, so callers handle it like a refusal by the host.
 */
import {
  asBoolean,
  asRecord,
  asText,
  type Fields,
  parseEntries,
} from '../services/cloud/host-operations/response-fields';
import {
  type HostOperationRequest,
  runHostOperation,
} from '../services/cloud/host-operations/run-host-operation';

/**
 * Reads, creates and merges the pull request of a conversation's branch, through the computer that runs the
 * conversation.
 */

const OPTIONAL_FIELDS = [
  'title',
  'draft',
  'repository',
  'headOwner',
  'baseBranch',
  'headBranch',
  'headSync',
  'isDraft',
  'mergeStateStatus',
  'mergeable',
  'baseRefName',
  'headRefName',
] as const;

/**
 * Only the number, URL and state have been checked. The other fields are `unknown`, so code that
 * uses them must test their type first.
 */
export type HostPullRequest = {
  number: number;
  url: string;
  state: string;
  headSha?: unknown;
} & Partial<Record<(typeof OPTIONAL_FIELDS)[number], unknown>>;

/**
 * Reads a pull request from another computer's response. Returns undefined if a required field is missing or invalid.
 */
export function readPullRequest(value: unknown): HostPullRequest | undefined {
  const fields = asRecord(value);
  if (!fields) return undefined;
  const { number, url, state, headSha } = fields;
  if (typeof number !== 'number' || typeof url !== 'string' || typeof state !== 'string') {
    return undefined;
  }
  // Only undefined is left out here, so an optional field can be null. `headSha` is stricter: from
  // `{ draft: null, headSha: null }` the result keeps `draft: null` and has no `headSha`.
  const presentFields = OPTIONAL_FIELDS.filter((name) => fields[name] !== undefined);
  return {
    number,
    url,
    state,
    ...Object.fromEntries(presentFields.map((name) => [name, fields[name]])),
    ...(headSha !== undefined && headSha !== null && { headSha }),
  };
}

/**
 * Any other observation from a host is read as undefined.
 */
const OBSERVATIONS = ['found', 'none', 'multiple'] as const;

/**
 * A scope is all or nothing: if one of the three texts is missing, the result is undefined and not
 * a partial scope.
 */
function readScope(value: unknown) {
  const fields = asRecord(value);
  const repository = asText(fields?.repository);
  const headOwner = asText(fields?.headOwner);
  const branch = asText(fields?.branch);
  return repository !== undefined && headOwner !== undefined && branch !== undefined
    ? { repository, headOwner, branch }
    : undefined;
}

/**
 * `prs` is present only if the host sent an array, so a missing list can be told from an empty
 * one. An unreadable `pr` or `priorPr` becomes undefined without making the whole response fail.
 */
const readState = (result: Fields) => ({
  success: Boolean(result.success),
  error: asText(result.error),
  existing: asBoolean(result.existing),
  needsClosedPrConfirmation: asBoolean(result.needsClosedPrConfirmation),
  pr: readPullRequest(result.pr),
  priorPr: readPullRequest(result.priorPr),
  ...(Array.isArray(result.prs) && {
    prs: parseEntries(result.prs, (entry) => readPullRequest(entry) ?? null),
  }),
  observation: OBSERVATIONS.find((known) => known === result.observation),
  scope: readScope(result.scope),
});

/**
 * Merging reports less than the other operations, so fields such as `existing` or `scope` aren't
 * passed on even if a host sends them.
 */
const readMerge = (result: Fields) => ({
  success: Boolean(result.success),
  error: asText(result.error),
  pr: readPullRequest(result.pr),
});

/**
 * The reader runs only if the operation gave a result. That result can still contain `success:
 * false`, so callers have to check `success` in both cases.
 */
async function callHost<Answer>(
  conversationId: string,
  request: HostOperationRequest,
  read: (result: Fields) => Answer,
): Promise<Answer | { success: false; error: string }> {
  const outcome = await runHostOperation(conversationId, request);
  return 'error' in outcome ? { success: false, error: outcome.error } : read(outcome.result);
}

export const branchPullRequest = {
  getPullRequest: (conversationId: string, branch: string) =>
    callHost(
      conversationId,
      {
        name: 'github.pr.get',
        payload: { branch },
        fallback: 'Could not read pull request state from the host desktop.',
      },
      readState,
    ),

  // The fields of `request` are copied into the payload unchecked, so the caller is responsible
  // for their names and values. The answer has the same shape as that of `getPullRequest`.
  createPullRequest: (conversationId: string, request: object) =>
    callHost(
      conversationId,
      {
        name: 'github.pr.create',
        payload: { ...request },
        fallback: 'Failed to create PR on the host desktop.',
      },
      readState,
    ),

  mergePullRequest: (conversationId: string, request: object) =>
    callHost(
      conversationId,
      {
        name: 'github.pr.merge',
        payload: { ...request },
        fallback: 'Failed to merge PR on the host desktop.',
      },
      readMerge,
    ),
};
