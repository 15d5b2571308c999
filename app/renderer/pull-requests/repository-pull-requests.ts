/*
 * Reads pull requests by running named operations on the computer behind a conversation, then
 * turns the loosely typed replies into objects with fixed shapes. The reader methods go through
 * one shared helper, which adds the time limit and the retries. They look for an `error` in the
 * outcome first and parse the result only if there is none. The parsers at the top fill in
 * defaults, so a sparse reply still gives usable values, and failures are reported through
 * `success` in the returned object.
 */
import {
  asBoolean,
  asList,
  asNumber,
  asRecord,
  asText,
  asTextList,
  type Fields,
  parseChoice,
  parseEntries,
} from '../services/cloud/host-operations/response-fields';
import { retryTransientHostOperation } from '../services/cloud/host-operations/retry-host-operation';
import type { runHostOperation } from '../services/cloud/host-operations/run-host-operation';

/**
 * Applies to a single attempt, because it is passed inside the function that gets retried. A read
 * with retries can therefore take longer.
 */
const TIMEOUT_MS = 35_000;

/**
 * Returns null for an entry without a number or an address. The other scalar fields fall back
 * instead: number 7 without a title becomes `PR #7`, and without a state it counts as `open`.
 */
const readSummary = (pullRequest: Fields) => {
  const number = asNumber(pullRequest.number);
  const url = asText(pullRequest.url);
  if (number === undefined || url === undefined) return null;
  return {
    number,
    url,
    urlAliases: asTextList(pullRequest.urlAliases),
    title: asText(pullRequest.title) ?? `PR #${number}`,
    state: asText(pullRequest.state) ?? 'open',
    updatedAt: asText(pullRequest.updatedAt) ?? '',
    author: asText(pullRequest.author) ?? null,
    authorEmail: asText(pullRequest.authorEmail) ?? null,
    avatarUrl: asText(pullRequest.avatarUrl) ?? null,
  };
};

/**
 * Unlike `readSummary`, this gives a full object even for an empty record. `mergeable` becomes
 * null if it is absent, which keeps "unknown" apart from an explicit false, since `??` doesn't
 * replace false.
 */
const readDetails = (pullRequest: Fields) => ({
  title: asText(pullRequest.title) ?? 'Pull request',
  body: asText(pullRequest.body) ?? '',
  state: asText(pullRequest.state) ?? 'open',
  author: asText(pullRequest.author) ?? 'Unknown author',
  authorEmail: asText(pullRequest.authorEmail) ?? null,
  avatarUrl: asText(pullRequest.avatarUrl) ?? null,
  additions: asNumber(pullRequest.additions) ?? 0,
  deletions: asNumber(pullRequest.deletions) ?? 0,
  fileCount: asNumber(pullRequest.fileCount) ?? 0,
  headSha: asText(pullRequest.headSha) ?? null,
  mergeable: asBoolean(pullRequest.mergeable) ?? null,
  mergeableState: asText(pullRequest.mergeableState) ?? null,
  baseBranch: asText(pullRequest.baseBranch) ?? null,
  headBranch: asText(pullRequest.headBranch) ?? null,
});

/**
 * Only the path is required. `modified` is the fallback status, and a missing patch becomes an
 * empty string.
 */
const readFile = (file: Fields) => {
  const path = asText(file.path);
  if (path === undefined) return null;
  return {
    path,
    status: parseChoice(file.status, ['added', 'deleted', 'modified'], 'modified'),
    additions: asNumber(file.additions) ?? 0,
    deletions: asNumber(file.deletions) ?? 0,
    patch: asText(file.patch) ?? '',
  };
};

/** Creates functions that read pull requests through the computer that runs a conversation. */
export function createRepositoryPullRequestReader(run: typeof runHostOperation) {
  // Passes a function rather than a promise to the retry helper, so that each attempt starts a new
  // run. The signal goes to both the run and the helper, so aborting concerns the waiting between
  // attempts as well as the attempt itself.
  const read = (
    conversationId: string,
    request: { name: string; payload: Fields; fallback: string },
    signal?: AbortSignal,
  ) =>
    retryTransientHostOperation(
      () => run(conversationId, request, { signal, timeoutMs: TIMEOUT_MS }),
      signal,
    );

  return {
    async listRepositoryPullRequests(
      conversationId: string,
      numbers: readonly number[],
      signal?: AbortSignal,
    ) {
      // Drops duplicates and values that can't be pull request numbers: `[3, 3, 0, 1.5]` becomes
      // `[3]`.
      const validNumbers = [...new Set(numbers)].filter((n) => Number.isSafeInteger(n) && n > 0);
      const nothing = { pullRequests: [], truncated: false };
      // Asking for nothing succeeds without contacting the host.
      if (validNumbers.length === 0) return { success: true, failedNumbers: [], ...nothing };
      const outcome = await read(
        conversationId,
        {
          name: 'repository.pr.list',
          payload: { numbers: validNumbers },
          fallback: 'Could not load pull requests from the trusted host.',
        },
        signal,
      );
      if ('error' in outcome) return { success: false, error: outcome.error, ...nothing };
      const { result } = outcome;
      // `failedNumbers` keeps only numbers that were requested. `includes` doesn't convert types,
      // so a string such as `'3'` is dropped too.
      return {
        success: Boolean(result.success),
        error: asText(result.error),
        pullRequests: parseEntries(result.pullRequests, readSummary),
        failedNumbers: asList(result.failedNumbers).filter((n) =>
          validNumbers.includes(n as number),
        ),
        truncated: Boolean(result.truncated),
      };
    },

    async getRepositoryPullRequestDetails(
      conversationId: string,
      number: number,
      signal?: AbortSignal,
    ) {
      const outcome = await read(
        conversationId,
        {
          name: 'repository.pr.details',
          payload: { number },
          fallback: 'Could not load this pull request from the trusted host.',
        },
        signal,
      );
      if ('error' in outcome) return { success: false, error: outcome.error };
      const { success, error, pullRequest } = outcome.result;
      const fields = asRecord(pullRequest);
      // A reply that claims success but has no pull request record also counts as a failure.
      // `error` can be undefined then.
      if (!success || !fields) return { success: false, error: asText(error) };
      return { success: true, pullRequest: readDetails(fields) };
    },

    async getRepositoryPullRequestFiles(
      conversationId: string,
      number: number,
      signal?: AbortSignal,
    ) {
      const outcome = await read(
        conversationId,
        {
          name: 'repository.pr.files',
          payload: { number },
          fallback: 'Could not load pull request files from the trusted host.',
        },
        signal,
      );
      if ('error' in outcome) {
        // Gives the failure the same fields as a normal result, so callers can read `files`
        // without checking `success` first.
        const nothing = { files: [], filesError: null, filesWarning: null };
        return { success: false, error: outcome.error, ...nothing };
      }
      const { result } = outcome;
      return {
        success: Boolean(result.success),
        error: asText(result.error),
        files: parseEntries(result.files, readFile),
        filesError: asText(result.filesError) ?? null,
        filesWarning: asText(result.filesWarning) ?? null,
      };
    },
  };
}
