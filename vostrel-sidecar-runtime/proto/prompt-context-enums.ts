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

// The desktop's records say in words what the messages say in enums. A word is the end of its
// enum value's name in lower case: "in_sync" stands for …_HEAD_SYNC_IN_SYNC.

type Word = string | null | undefined;

function reader<Value extends number>(
  values: Record<string, string | Value>,
  prefix: string,
  otherwise: Value,
): (word: Word) => Value {
  const byWord = new Map<Word, Value>();
  for (const [name, value] of Object.entries(values)) {
    if (typeof value === 'number' && value > 0 && name.startsWith(prefix)) {
      byWord.set(name.slice(prefix.length).toLowerCase(), value);
    }
  }
  return (word) => byWord.get(word) ?? otherwise;
}

export const promptFreshness = reader<PromptRuntimeFreshness>(
  PromptRuntimeFreshness,
  'PROMPT_RUNTIME_FRESHNESS_',
  PromptRuntimeFreshness.PROMPT_RUNTIME_FRESHNESS_UNSPECIFIED,
);

export const promptGitMode = reader<PromptRuntimeGitMode>(
  PromptRuntimeGitMode,
  'PROMPT_RUNTIME_GIT_MODE_',
  PromptRuntimeGitMode.PROMPT_RUNTIME_GIT_MODE_UNSPECIFIED,
);

export const promptWorkingTree = reader<PromptRuntimeWorkingTreeState>(
  PromptRuntimeWorkingTreeState,
  'PROMPT_RUNTIME_WORKING_TREE_STATE_',
  PromptRuntimeWorkingTreeState.PROMPT_RUNTIME_WORKING_TREE_STATE_UNSPECIFIED,
);

export const promptPrStatus = reader<PromptRuntimePullRequestStatus>(
  PromptRuntimePullRequestStatus,
  'PROMPT_RUNTIME_PULL_REQUEST_STATUS_',
  PromptRuntimePullRequestStatus.PROMPT_RUNTIME_PULL_REQUEST_STATUS_UNSPECIFIED,
);

/** An unknown kind means that there is no pull request to show. */
export const promptPrResultKind = reader<PromptRuntimePullRequestResultKind>(
  PromptRuntimePullRequestResultKind,
  'PROMPT_RUNTIME_PULL_REQUEST_RESULT_KIND_',
  PromptRuntimePullRequestResultKind.PROMPT_RUNTIME_PULL_REQUEST_RESULT_KIND_NONE,
);

const pullRequestState = reader<PromptRuntimePullRequestState>(
  PromptRuntimePullRequestState,
  'PROMPT_RUNTIME_PULL_REQUEST_STATE_',
  PromptRuntimePullRequestState.PROMPT_RUNTIME_PULL_REQUEST_STATE_UNSPECIFIED,
);

/** Hosts write the state in either case. */
export const promptPrState = (word: Word) => pullRequestState(word?.toLowerCase());

export const promptPrHeadSync = reader<PromptRuntimePullRequestHeadSync>(
  PromptRuntimePullRequestHeadSync,
  'PROMPT_RUNTIME_PULL_REQUEST_HEAD_SYNC_',
  PromptRuntimePullRequestHeadSync.PROMPT_RUNTIME_PULL_REQUEST_HEAD_SYNC_UNSPECIFIED,
);

/** A diagnostic always has a code: one that is not known says that the context is invalid. */
export const promptDiagnosticCode = reader<PromptRuntimeDiagnosticCode>(
  PromptRuntimeDiagnosticCode,
  'PROMPT_RUNTIME_DIAGNOSTIC_CODE_',
  PromptRuntimeDiagnosticCode.PROMPT_RUNTIME_DIAGNOSTIC_CODE_PROMPT_CONTEXT_INVALID,
);
