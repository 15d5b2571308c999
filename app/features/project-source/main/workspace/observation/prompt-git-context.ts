/*
 * Turns the Git state of a checkout and the outcome of a pull request lookup into plain records
 * for a prompt. The functions run no Git command and request nothing; the caller passes in what
 * was read, with its cache key and times. One path describes the working tree, either as observed
 * or as unavailable. The other condenses a lookup into a result, an optional scope and a flag that
 * tells whether the result still fits the checked-out commit. Both kinds of record are marked as
 * advisory and carry a freshness, by which a reader can tell observed facts from missing or
 * outdated ones.
 */
import type {
  PromptDiagnosticRecord,
  PullRequestPromptContext,
  PullRequestPromptResult,
  PullRequestPromptSummary,
} from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { GitPublishState } from '../../../contract/publish-state';
import type { PullRequestInfo, PullRequestLookup } from '../../../contract/pull-requests';

/** When the state of a checkout was read, and how long it is valid. */
export interface ObservationTimes {
  key: string;
  observedAt: string;
  staleAfter: string;
  expiresAt: string;
}

interface SummaryFacts {
  schemaVersion: 1;
  advisory: true;
  refreshInProgress: boolean;
  updatedAt: string;
}

export interface ObservedPublishState extends SummaryFacts {
  /**
   * Tells the two kinds of summary apart: checking for `unavailable` narrows the union, so that
   * value must not be added here.
   */
  freshness: 'fresh' | 'stale';
  cacheKey: string;
  localHeadSha: string | null;
  workingTree: 'clean' | 'dirty';
  staged: number;
  unstaged: number;
  untracked: number;
  conflicted: number;
  hasUpstream: boolean;
  ahead: number;
  behind: number;
  observedAt: string;
  staleAfter: string;
  expiresAt: string;
}

export interface UnavailablePublishState extends SummaryFacts {
  freshness: 'unavailable';
  cacheKey: string | null;
  observedAt: null;
  staleAfter: null;
  expiresAt: null;
  diagnostics: PromptDiagnosticRecord[];
}

/** The state of the checkout's files, as it is described in a prompt. */
export type PublishStatePromptSummary = ObservedPublishState | UnavailablePublishState;

export interface GitContextPromptResult {
  git: ConversationGitMetadata;
  publishState: PublishStatePromptSummary;
  pullRequestContext: PullRequestPromptContext | null;
}

/** Returns the information about a checkout's changes that is added to a prompt. */
export function summarizePublishStateForPrompt(
  state: GitPublishState,
  { key, observedAt, staleAfter, expiresAt }: ObservationTimes,
  freshness: ObservedPublishState['freshness'] = 'fresh',
  refreshInProgress = false,
): ObservedPublishState {
  const { localHeadSha, staged, unstaged, untracked, conflicted, hasUpstream, ahead, behind } =
    state;
  // `updatedAt` repeats the observation time, so a summary that is built again later as stale
  // still shows when Git was read.
  return {
    schemaVersion: 1,
    advisory: true,
    freshness,
    cacheKey: key,
    refreshInProgress,
    localHeadSha,
    workingTree: state.hasChanges ? 'dirty' : 'clean',
    staged,
    unstaged,
    untracked,
    conflicted,
    hasUpstream,
    ahead,
    behind,
    observedAt,
    staleAfter,
    expiresAt,
    updatedAt: observedAt,
  };
}

/**
 * The times are null because nothing was observed, whereas `updatedAt` is the moment of the call.
 * Two calls with the same arguments can therefore differ.
 */
export const unavailablePublishStateSummary = (
  cacheKey: string | null,
  code: string,
  message: string,
  refreshInProgress: boolean,
): UnavailablePublishState => ({
  schemaVersion: 1,
  advisory: true,
  freshness: 'unavailable',
  cacheKey,
  refreshInProgress,
  observedAt: null,
  staleAfter: null,
  expiresAt: null,
  updatedAt: new Date().toISOString(),
  diagnostics: [{ code, message, retryable: true }],
});

const MAX_PULL_REQUESTS = 8;
const FAILED = 'pr_context_snapshot_failed';

/**
 * An empty `state` or `headSync` gets the default too, because of `||`. For the branches and the
 * commit, `??` replaces just null and undefined.
 */
const summaryOf = (pr: PullRequestInfo): PullRequestPromptSummary => ({
  number: pr.number,
  state: pr.state || 'OPEN',
  base_branch: pr.baseBranch ?? null,
  head_branch: pr.headBranch ?? null,
  head_sha: pr.headSha ?? null,
  head_sync: pr.headSync || 'unknown',
});

function resultOf({ observation, pr, prs = [] }: PullRequestLookup): PullRequestPromptResult {
  // An explicit `observation` wins. Without one, the kind follows from the data: a `pr` means
  // `found`, and a list without a `pr` means `multiple`, even if it has a single entry.
  const kind = observation ?? (pr ? 'found' : prs.length > 0 ? 'multiple' : 'none');
  // If `found` comes without a pull request, the result falls through to `none`, since there is
  // nothing to summarize.
  if (kind === 'found' && pr) return { kind, pr: summaryOf(pr) };
  if (kind === 'multiple') return { kind, prs: prs.slice(0, MAX_PULL_REQUESTS).map(summaryOf) };
  return { kind: 'none' };
}

/**
 * Matches a repository's owner and name. Excludes colons and backslashes, so that URLs and Windows paths don't match.
 */
const REPOSITORY = /^[^/\\:]+\/[^/\\:]+$/;

function scopeOf({ scope, pr }: PullRequestLookup, observedBranch: string) {
  const repository = scope?.repository || pr?.repository || '';
  const head_owner = scope?.headOwner || pr?.headOwner || '';
  const branch = scope?.branch || pr?.headBranch || observedBranch;
  // The head owner `local` is rejected like a missing one. A repository without a slash, such as
  // `shop`, also makes the whole scope null, so that no partial scope is returned.
  const isKnown = REPOSITORY.test(repository) && head_owner && head_owner !== 'local' && branch;
  return isKnown ? { repository, head_owner, branch } : null;
}

/** Returns whether the result of a pull request lookup matches the branch and the commit that are checked out. */
function isCurrent(
  { scope, pr }: PullRequestLookup,
  kind: string,
  branch: string,
  localHeadSha: string | null,
): boolean {
  // A lookup that names no branch is taken to be about the current one, so the comparison below
  // can't fail for it.
  const lookedUpBranch = scope?.branch || pr?.headBranch || branch;
  if (!localHeadSha || lookedUpBranch !== branch) return false;
  // With `none` there is no commit to compare, so the matching branch is enough. With `multiple`
  // it is open which pull request is meant, so the result doesn't count as current.
  if (kind !== 'found') return kind === 'none';
  if (!pr || (pr.headBranch && pr.headBranch !== branch)) return false;
  // A known head commit decides alone. `headSync` is consulted just when that commit is missing.
  return pr.headSha ? pr.headSha === localHeadSha : pr.headSync === 'in_sync';
}

export interface ObservedPullRequest {
  key: string;
  git: ConversationGitMetadata;
  publishState: GitPublishState;
  observedAt: string;
}

/** Returns the information about the branch's pull request that is added to a prompt. */
export function prPromptContext(
  lookup: PullRequestLookup | null,
  { key, git, publishState, observedAt }: ObservedPullRequest,
): PullRequestPromptContext | null {
  if (!lookup) return null;
  const facts = { schema_version: 1, advisory: true, updated_at: observedAt };
  if (!lookup.success) {
    const message = 'Pull request context snapshot is unavailable.';
    // This record has no `observation`, which is why `markPullRequestInfoAsOutdated` returns it
    // unchanged.
    return {
      ...facts,
      status: 'unavailable',
      freshness: 'unavailable',
      failure: { code: FAILED, retryable: true },
      diagnostics: [{ code: FAILED, message, retryable: true }],
    };
  }
  const { localHeadSha } = publishState;
  const result = resultOf(lookup);
  const scope = scopeOf(lookup, git.branch);
  // Spreading a missing provider or a null scope adds nothing, so those keys are absent instead of
  // being null.
  return {
    ...facts,
    status: 'ready',
    ...(lookup.provider && { provider: lookup.provider }),
    freshness: 'fresh',
    cache_key: key,
    ...(scope && { scope }),
    observation: {
      observed_at: observedAt,
      local_head_sha: localHeadSha,
      current_for_known_local_identity: isCurrent(lookup, result.kind, git.branch, localHeadSha),
      result,
    },
  };
}

/** Marks the information as outdated, because another commit may be checked out by now. */
export const markPullRequestInfoAsOutdated = (
  pullRequestInfo: PullRequestPromptContext | null,
): PullRequestPromptContext | null =>
  pullRequestInfo?.observation
    ? {
        ...pullRequestInfo,
        freshness: 'stale',
        observation: { ...pullRequestInfo.observation, current_for_known_local_identity: false },
      }
    : pullRequestInfo;
