import {
  type PromptRuntimeContext,
  type PromptRuntimeGitObservation,
  PromptRuntimePullRequestResultKind,
  PromptRuntimePullRequestState,
  type PromptRuntimePullRequestSummary,
  PromptRuntimeWorkingTreeState,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';

/** What the desktop saw of a chat's checkout when a prompt was sent: a few words for each topic. */
export type CheckoutState = Record<string, string>;

const counted = (counts: Record<string, number | undefined>): string =>
  Object.entries(counts)
    .flatMap(([name, count]) => (count ? [`${count} ${name}`] : []))
    .join(', ');

function changesOf(git: PromptRuntimeGitObservation): string | undefined {
  const { staged, unstaged, untracked, conflicted, workingTree } = git;
  if (workingTree === PromptRuntimeWorkingTreeState.PROMPT_RUNTIME_WORKING_TREE_STATE_UNSPECIFIED) {
    return undefined;
  }
  return counted({ staged, unstaged, untracked, conflicted }) || 'none';
}

function upstreamOf({ hasUpstream, ahead, behind }: PromptRuntimeGitObservation) {
  if (hasUpstream === undefined) return undefined;
  return hasUpstream ? counted({ ahead, behind }) || 'the same' : 'none';
}

function pullRequestText({ number, state, baseBranch }: PromptRuntimePullRequestSummary): string {
  const word = PromptRuntimePullRequestState[state]?.split('_').at(-1)?.toLowerCase();
  return `#${number}, ${word}${baseBranch ? `, into ${baseBranch}` : ''}`;
}

function pullRequestsOf({ pullRequestContext }: PromptRuntimeContext): string | undefined {
  const { kind, pr, prs = [] } = pullRequestContext?.observation?.result ?? {};
  if (kind === PromptRuntimePullRequestResultKind.PROMPT_RUNTIME_PULL_REQUEST_RESULT_KIND_NONE) {
    return 'none';
  }
  return [...(pr ? [pr] : []), ...prs].map(pullRequestText).join('; ') || undefined;
}

/** No absolute path: a command that went there would leave the place where the chat works. */
export function describeCheckoutState(context: PromptRuntimeContext): CheckoutState {
  const { gitPromptContext: git } = context;
  const { branch, baseBranch = '', localHeadSha = '' } = git ?? {};
  const topics = {
    Branch:
      branch && (baseBranch && baseBranch !== branch ? `${branch}, from ${baseBranch}` : branch),
    Commit: localHeadSha.slice(0, 10),
    'Uncommitted files': git && changesOf(git),
    'Against its upstream': git && upstreamOf(git),
    'Pull request': pullRequestsOf(context),
  };
  return Object.fromEntries(
    Object.entries(topics).flatMap(([name, text]) => (text ? [[name, text]] : [])),
  );
}

/** Else it would look here for files that it remembers. */
export const WORK_ELSEWHERE: CheckoutState = {
  'Earlier work of this chat':
    'on the computer of a former member of the project; what was not merged is missing here',
};

/** What the model does not know yet. */
export const findCheckoutStateChanges = (state: CheckoutState, known: CheckoutState): CheckoutState =>
  Object.fromEntries(Object.entries(state).filter(([name, text]) => known[name] !== text));

/** As the model reads it; empty where there is nothing new. */
export function formatCheckoutState(news: CheckoutState): string {
  const lines = Object.entries(news).map(([name, text]) => `${name}: ${text}`);
  return lines.length > 0
    ? `State of the checkout when the prompt was sent:\n${lines.join('\n')}`
    : '';
}
