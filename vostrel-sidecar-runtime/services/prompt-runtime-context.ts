/*
 * Converts what the desktop knows about a checkout and its pull request from snake_case records to
 * the protobuf messages for the runtime. `promptRuntimeContext` is the entry point. It hands each
 * half to its own converter, and the two share the helpers for timestamps and diagnostics. Strings
 * that name a state go through the enum functions, missing text becomes an empty string, and
 * missing counts stay undefined. The functions keep no state and don't change their input.
 */
import type {
  PromptRuntimeContext,
  PromptRuntimeDiagnostic,
  PromptRuntimeGitObservation,
  PromptRuntimePullRequestContext,
  PromptRuntimePullRequestObservation,
  PromptRuntimePullRequestResult,
  PromptRuntimePullRequestSummary,
  PromptRuntimeTimestamp,
} from '../proto/generated/vostrel/local_runtime';
import {
  promptDiagnosticCode,
  promptFreshness,
  promptGitMode,
  promptPrHeadSync,
  promptPrResultKind,
  promptPrState,
  promptPrStatus,
  promptWorkingTree,
} from '../proto/prompt-context-enums';

/**
 * Optional fields may be null as well as absent, and the converters treat both alike.
 */
type Maybe<Value> = Value | null | undefined;

export interface PromptDiagnosticRecord {
  code: string;
  /** For the log only. It isn't sent to the runtime. */
  message?: string;
  /**
   * Null and undefined both leave the field unset, while false is sent as false.
   */
  retryable?: boolean | null;
}

/** The last known state of a checkout. Times are in ISO 8601 format. */
export interface GitPromptContext {
  /**
   * Taken as 1 if missing.
   */
  schema_version?: number;
  /**
   * Taken as true if missing.
   */
  advisory?: boolean;
  freshness: string;
  mode: string;
  branch: string;
  base_branch?: Maybe<string>;
  resolved_project_path: string;
  repo_root: string;
  worktree_path?: Maybe<string>;
  cache_key?: Maybe<string>;
  local_head_sha?: Maybe<string>;
  working_tree?: Maybe<string>;
  staged?: Maybe<number>;
  unstaged?: Maybe<number>;
  untracked?: Maybe<number>;
  conflicted?: Maybe<number>;
  has_upstream?: Maybe<boolean>;
  ahead?: Maybe<number>;
  behind?: Maybe<number>;
  refresh_in_progress?: Maybe<boolean>;
  /**
   * An empty string counts as no time, here and for the other three timestamps.
   */
  observed_at?: Maybe<string>;
  stale_after?: Maybe<string>;
  expires_at?: Maybe<string>;
  updated_at?: Maybe<string>;
  diagnostics?: Maybe<PromptDiagnosticRecord[]>;
}

export interface PullRequestPromptSummary {
  number: number;
  state?: Maybe<string>;
  base_branch?: Maybe<string>;
  head_branch?: Maybe<string>;
  head_sha?: Maybe<string>;
  head_sync?: Maybe<string>;
}

/**
 * `kind` decides which field is read: `pr` for 'found', `prs` for 'multiple', and neither for
 * other kinds.
 */
export interface PullRequestPromptResult {
  kind: string;
  pr?: Maybe<PullRequestPromptSummary>;
  prs?: Maybe<Maybe<PullRequestPromptSummary>[]>;
}

export interface PullRequestPromptContext {
  schema_version?: number;
  advisory?: boolean;
  provider?: Maybe<string>;
  status: string;
  freshness: string;
  updated_at?: Maybe<string>;
  cache_key?: Maybe<string>;
  /**
   * Converted as a whole or left out. Its three strings have no fallback, so they must be set.
   */
  scope?: Maybe<{ repository: string; head_owner: string; branch: string }>;
  observation?: Maybe<{
    observed_at?: Maybe<string>;
    local_head_sha?: Maybe<string>;
    /**
     * Passed on unchanged, so undefined stays distinct from false.
     */
    current_for_known_local_identity?: boolean;
    result: PullRequestPromptResult;
  }>;
  failure?: Maybe<{ code: string; retryable?: boolean }>;
  diagnostics?: Maybe<PromptDiagnosticRecord[]>;
}

/** What the desktop knows about a chat's checkout and pull request when it sends a prompt. */
export interface PromptContext {
  git_prompt_context?: Maybe<GitPromptContext>;
  pull_request_context?: Maybe<PullRequestPromptContext>;
}

/**
 * Wraps the text without parsing it, so the caller is responsible for the format. Null, undefined
 * and an empty string give undefined.
 */
const promptTimestamp = (value: Maybe<string>): PromptRuntimeTimestamp | undefined =>
  value ? { value } : undefined;

/**
 * Returns an empty list, not undefined, for missing diagnostics. Copies only `code` and
 * `retryable`, which is what keeps `message` out of the request.
 */
const promptDiagnostics = (
  diagnostics: Maybe<PromptDiagnosticRecord[]>,
): PromptRuntimeDiagnostic[] =>
  (diagnostics ?? []).map(({ code, retryable }) => ({
    code: promptDiagnosticCode(code),
    retryable: retryable ?? undefined,
  }));

/**
 * The fallbacks also cover fields that the type requires, such as `branch`, so an incomplete
 * record still gives a message. For text, an empty string therefore stands for both empty and
 * missing.
 */
const gitObservation = (context: GitPromptContext): PromptRuntimeGitObservation => ({
  schemaVersion: context.schema_version ?? 1,
  advisory: context.advisory ?? true,
  freshness: promptFreshness(context.freshness),
  mode: promptGitMode(context.mode),
  branch: context.branch ?? '',
  baseBranch: context.base_branch ?? '',
  resolvedProjectPath: context.resolved_project_path ?? '',
  repoRoot: context.repo_root ?? '',
  worktreePath: context.worktree_path ?? '',
  cacheKey: context.cache_key ?? '',
  localHeadSha: context.local_head_sha ?? '',
  workingTree: promptWorkingTree(context.working_tree),
  // Uses `??` instead of `||`, because a count of zero differs from a missing count, which means that the number is
  // unknown.
  staged: context.staged ?? undefined,
  unstaged: context.unstaged ?? undefined,
  untracked: context.untracked ?? undefined,
  conflicted: context.conflicted ?? undefined,
  hasUpstream: context.has_upstream ?? undefined,
  ahead: context.ahead ?? undefined,
  behind: context.behind ?? undefined,
  refreshInProgress: context.refresh_in_progress ?? undefined,
  observedAt: promptTimestamp(context.observed_at),
  staleAfter: promptTimestamp(context.stale_after),
  expiresAt: promptTimestamp(context.expires_at),
  updatedAt: promptTimestamp(context.updated_at),
  diagnostics: promptDiagnostics(context.diagnostics),
});

/**
 * The enum functions receive null and undefined as they are, so they have to accept a missing
 * state or head sync.
 */
const promptPrSummary = (summary: PullRequestPromptSummary): PromptRuntimePullRequestSummary => ({
  number: summary.number,
  state: promptPrState(summary.state),
  baseBranch: summary.base_branch ?? '',
  headBranch: summary.head_branch ?? '',
  headSha: summary.head_sha ?? '',
  headSync: promptPrHeadSync(summary.head_sync),
});

/**
 * Filters by `kind` even when both fields are filled, so that the message doesn't contradict its
 * kind. For 'found' without a `pr`, the kind is kept and `pr` stays undefined. For 'multiple', [{
 * number: 1 }, null] gives a list with one summary.
 */
const promptPrResult = ({
  kind,
  pr,
  prs,
}: PullRequestPromptResult): PromptRuntimePullRequestResult => ({
  kind: promptPrResultKind(kind),
  pr: kind === 'found' && pr ? promptPrSummary(pr) : undefined,
  prs:
    kind === 'multiple'
      ? (prs ?? []).filter((summary) => summary != null).map(promptPrSummary)
      : [],
});

const promptPrObservation = (
  observation: NonNullable<PullRequestPromptContext['observation']>,
): PromptRuntimePullRequestObservation => ({
  observedAt: promptTimestamp(observation.observed_at),
  localHeadSha: observation.local_head_sha ?? '',
  currentForKnownLocalIdentity: observation.current_for_known_local_identity,
  result: promptPrResult(observation.result),
});

/**
 * `scope`, `observation` and `failure` stay undefined if they are missing, instead of becoming
 * messages with empty fields. An absent failure can thus be told apart from a failure with an
 * unknown code.
 */
const pullRequestContext = (
  context: PullRequestPromptContext,
): PromptRuntimePullRequestContext => ({
  schemaVersion: context.schema_version ?? 1,
  advisory: context.advisory ?? true,
  provider: context.provider ?? '',
  status: promptPrStatus(context.status),
  freshness: promptFreshness(context.freshness),
  updatedAt: promptTimestamp(context.updated_at),
  cacheKey: context.cache_key ?? '',
  scope: context.scope
    ? {
        repository: context.scope.repository,
        headOwner: context.scope.head_owner,
        branch: context.scope.branch,
      }
    : undefined,
  observation: context.observation ? promptPrObservation(context.observation) : undefined,
  failure: context.failure
    ? {
        code: promptDiagnosticCode(context.failure.code),
        retryable: context.failure.retryable,
      }
    : undefined,
  diagnostics: promptDiagnostics(context.diagnostics),
});

export function promptRuntimeContext(
  context: Maybe<PromptContext>,
): PromptRuntimeContext | undefined {
  const git = context?.git_prompt_context;
  const pullRequest = context?.pull_request_context;
  // One half is enough for a message, and the other half then stays undefined. Null and empty
  // contexts both end here.
  if (!git && !pullRequest) return undefined;
  return {
    gitPromptContext: git ? gitObservation(git) : undefined,
    pullRequestContext: pullRequest ? pullRequestContext(pullRequest) : undefined,
  };
}
