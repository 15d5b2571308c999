import {
  type PromptRuntimeContext,
  type PromptRuntimeGitObservation,
  PromptRuntimePullRequestResultKind,
  PromptRuntimePullRequestState,
  type PromptRuntimePullRequestSummary,
  PromptRuntimeWorkingTreeState,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';

export type CheckoutDescription = Record<string, string>;

const formatCounts = (counts: Record<string, number | undefined>): string =>
  Object.entries(counts)
    .flatMap(([name, count]) => (count ? [`${count} ${name}`] : []))
    .join(', ');

function describeChanges(git: PromptRuntimeGitObservation): string | undefined {
  const { staged, unstaged, untracked, conflicted, workingTree } = git;
  if (workingTree === PromptRuntimeWorkingTreeState.PROMPT_RUNTIME_WORKING_TREE_STATE_UNSPECIFIED) {
    return undefined;
  }
  return formatCounts({ staged, unstaged, untracked, conflicted }) || 'none';
}

function compareWithUpstream({ hasUpstream, ahead, behind }: PromptRuntimeGitObservation) {
  if (hasUpstream === undefined) return undefined;
  return hasUpstream ? formatCounts({ ahead, behind }) || 'the same' : 'none';
}

function pullRequestText({ number, state, baseBranch }: PromptRuntimePullRequestSummary): string {
  const word = PromptRuntimePullRequestState[state]?.split('_').at(-1)?.toLowerCase();
  return `#${number}, ${word}${baseBranch ? `, into ${baseBranch}` : ''}`;
}

function describePullRequests({ pullRequestContext }: PromptRuntimeContext): string | undefined {
  const { kind, pr, prs = [] } = pullRequestContext?.observation?.result ?? {};
  if (kind === PromptRuntimePullRequestResultKind.PROMPT_RUNTIME_PULL_REQUEST_RESULT_KIND_NONE) {
    return 'none';
  }
  return [...(pr ? [pr] : []), ...prs].map(pullRequestText).join('; ') || undefined;
}

/**
 * Describes the state of a checkout for the agent. Must not contain absolute paths, because the agent might then run
 * commands outside of the chat's folder.
 */
export function describeCheckout(context: PromptRuntimeContext): CheckoutDescription {
  const { gitPromptContext: git } = context;
  const { branch = '', baseBranch, localHeadSha = '' } = git ?? {};
  const hasOtherBase = branch && baseBranch && baseBranch !== branch;
  const topics = {
    Branch: hasOtherBase ? `${branch}, from ${baseBranch}` : branch,
    Commit: localHeadSha.slice(0, 10),
    'Uncommitted files': git && describeChanges(git),
    'Compared with upstream': git && compareWithUpstream(git),
    'Pull request': describePullRequests(context),
  };
  return Object.fromEntries(
    Object.entries(topics).flatMap(([name, text]) => (text ? [[name, text]] : [])),
  );
}

/** Tells the model that files from earlier work exist only on another computer, so that it doesn't search for them. */
export const WORK_ELSEWHERE: CheckoutDescription = {
  'Earlier work of this chat':
    'on the computer of a former collaborator; work that was not merged is missing here',
};

/** Returns the parts of a checkout's state that the model doesn't know yet, or that have changed. */
export const getChangedPartsOfCheckoutState = (
  currentState: CheckoutDescription,
  stateKnownToModel: CheckoutDescription,
): CheckoutDescription =>
  Object.fromEntries(
    Object.entries(currentState).filter(([name, text]) => stateKnownToModel[name] !== text),
  );

/** Formats the new parts of a checkout's state for the model. Returns an empty string if there are none. */
export function formatCheckoutState(newState: CheckoutDescription): string {
  const lines = Object.entries(newState).map(([name, text]) => `${name}: ${text}`);
  return lines.length > 0
    ? `State of the checkout when the prompt was sent:\n${lines.join('\n')}`
    : '';
}
