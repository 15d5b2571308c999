/*
 * Turns state words into the numbers of the generated protobuf enums. One factory builds a lookup
 * table from an enum object when the module loads, and the exported converters are the lookup
 * functions that it returns. They don't throw: a word without an entry, null and undefined all
 * give the fallback chosen for that enum. Matching is case-sensitive, except for pull request
 * states.
 */
import {
  PromptRuntimeDiagnosticCode,
  PromptRuntimeFreshness,
  PromptRuntimeGitMode,
  PromptRuntimePullRequestHeadSync,
  PromptRuntimePullRequestResultKind,
  PromptRuntimePullRequestState,
  PromptRuntimePullRequestStatus,
  PromptRuntimeWorkingTreeState,
} from './generated/vostrel/local_runtime';

// The functions below convert the desktop's string values to enum values: "in_sync" becomes
// PROMPT_RUNTIME_PULL_REQUEST_HEAD_SYNC_IN_SYNC.

type Word = string | null | undefined;

/**
 * Removes `prefix` from the enum's member names and uses the lower-case rest as the word. With the
 * prefix PROMPT_RUNTIME_GIT_MODE_, the member ending in WORKTREE is found as "worktree".
 */
function createConverter<Value extends number>(
  values: Record<string, string | Value>,
  prefix: string,
  otherwise: Value,
): (word: Word) => Value {
  // A Map has no inherited keys, so a word such as "toString" gets the fallback and not a function
  // of Object.prototype.
  const byWord = new Map<Word, Value>();
  for (const [name, value] of Object.entries(values)) {
    // Numeric enums also contain reverse entries from number to name, which the type check skips.
    // Zero is skipped too, so "unspecified" gives `otherwise`, even where that isn't 0.
    if (typeof value === 'number' && value > 0 && name.startsWith(prefix)) {
      byWord.set(name.slice(prefix.length).toLowerCase(), value);
    }
  }
  return (word) => byWord.get(word) ?? otherwise;
}

export const promptFreshness = createConverter<PromptRuntimeFreshness>(
  PromptRuntimeFreshness,
  'PROMPT_RUNTIME_FRESHNESS_',
  PromptRuntimeFreshness.PROMPT_RUNTIME_FRESHNESS_UNSPECIFIED,
);

export const promptGitMode = createConverter<PromptRuntimeGitMode>(
  PromptRuntimeGitMode,
  'PROMPT_RUNTIME_GIT_MODE_',
  PromptRuntimeGitMode.PROMPT_RUNTIME_GIT_MODE_UNSPECIFIED,
);

export const promptWorkingTree = createConverter<PromptRuntimeWorkingTreeState>(
  PromptRuntimeWorkingTreeState,
  'PROMPT_RUNTIME_WORKING_TREE_STATE_',
  PromptRuntimeWorkingTreeState.PROMPT_RUNTIME_WORKING_TREE_STATE_UNSPECIFIED,
);

export const promptPrStatus = createConverter<PromptRuntimePullRequestStatus>(
  PromptRuntimePullRequestStatus,
  'PROMPT_RUNTIME_PULL_REQUEST_STATUS_',
  PromptRuntimePullRequestStatus.PROMPT_RUNTIME_PULL_REQUEST_STATUS_UNSPECIFIED,
);

/**
 * Converts the result of the search for a pull request to an enum value. For example, “multiple” becomes MULTIPLE.
 * Unknown results become NONE.
 */
export const promptPrResultKind = createConverter<PromptRuntimePullRequestResultKind>(
  PromptRuntimePullRequestResultKind,
  'PROMPT_RUNTIME_PULL_REQUEST_RESULT_KIND_',
  PromptRuntimePullRequestResultKind.PROMPT_RUNTIME_PULL_REQUEST_RESULT_KIND_NONE,
);

/**
 * Matches lower-case words only, so callers go through promptPrState, which lowers the case first.
 */
const pullRequestState = createConverter<PromptRuntimePullRequestState>(
  PromptRuntimePullRequestState,
  'PROMPT_RUNTIME_PULL_REQUEST_STATE_',
  PromptRuntimePullRequestState.PROMPT_RUNTIME_PULL_REQUEST_STATE_UNSPECIFIED,
);

/** Converts the state of a pull request to an enum value. For example, both “open” and “OPEN” become OPEN. */
export const promptPrState = (word: Word) => pullRequestState(word?.toLowerCase());

export const promptPrHeadSync = createConverter<PromptRuntimePullRequestHeadSync>(
  PromptRuntimePullRequestHeadSync,
  'PROMPT_RUNTIME_PULL_REQUEST_HEAD_SYNC_',
  PromptRuntimePullRequestHeadSync.PROMPT_RUNTIME_PULL_REQUEST_HEAD_SYNC_UNSPECIFIED,
);

/**
 * The fallback is a real code here: "unspecified" and unknown codes both become
 * PROMPT_CONTEXT_INVALID, which is 8.
 */
export const promptDiagnosticCode = createConverter<PromptRuntimeDiagnosticCode>(
  PromptRuntimeDiagnosticCode,
  'PROMPT_RUNTIME_DIAGNOSTIC_CODE_',
  PromptRuntimeDiagnosticCode.PROMPT_RUNTIME_DIAGNOSTIC_CODE_PROMPT_CONTEXT_INVALID,
);
