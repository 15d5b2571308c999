import type {
  TaskPullRequestObservationQuery,
  TaskPullRequestObservationRecord,
} from '../../../shared/background-task';
import { createEventChannel, createRequestChannel } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ModelSelection } from '../../../shared/model-selection';
import type { ConversationRecord } from './conversation-record';
import type { ConversationGitMetadata } from './git-context';
import type { GitPublishState } from './publish-state';
import type { PullRequestInfo, PullRequestMergeState } from './pull-requests';

/** Commits of the base branch that haven't been pushed to the git host yet. */
export interface UnpushedBase {
  branch: string;
  /** The number of the user's own commits that aren't pushed yet. */
  commitCount: number;
  /** Set if the git host doesn't have the branch at all, so that no pull request can be merged into it. */
  isMissing?: true;
}

/** The state of a conversation's checkout, and which git actions are possible in it. */
export interface GitActionView {
  /** "cached" if an earlier state is returned because the current one couldn't be read. */
  freshness: 'fresh' | 'cached';
  isRefreshing: boolean;
  canRunGitAction: boolean;
  isReadingPublishState: boolean;
  isDiscoveringPr: boolean;
  scopedPrInfo: PullRequestInfo | null;
  git: ConversationGitMetadata | null;
  publishState: (GitPublishState & { success: true }) | null;
  mergeState: PullRequestMergeState | null;
  /** Whether the branch has unpushed commits that aren't in its base branch either. */
  hasCommitsToPush?: boolean;
  /** Null if all commits of the base branch have been pushed. */
  unpushedBase?: UnpushedBase | null;
  commitDisabled: boolean;
  commitDisabledReason?: string;
  pushDisabled: boolean;
  pushDisabledReason?: string;
  createPrDisabled: boolean;
  createPrDisabledReason?: string;
  /** Whether the branch has to be pushed before a pull request can be created on the git host's website. */
  needsPushForPr?: boolean;
  mergePrDisabled: boolean;
  mergePrDisabledReason?: string;
  /** The reason why the state couldn't be read, such as "NOT_A_REPO" or "WORKTREE_MISSING". */
  errorCode: string | null;
  notARepo: boolean;
}

export interface GitActionViewRequest {
  conversationId?: string | null;
  projectPath?: string | null;
  /** The ID of a conversation that runs on another computer or in the cloud. */
  remoteConversationId?: string | null;
}

export type GitOperation =
  | 'commit'
  | 'commit-staged'
  | 'push'
  | 'push-base'
  | 'create-pr'
  | 'merge-pr'
  /** Rebases the chat's branch without the commits that the user has removed from the base branch. */
  | 'leave-taken-back';

/** The user's decision whether to commit their own changes, which were copied into the chat's worktree. */
export interface UserFilesDecision {
  /** The names of the files that the user has decided to commit or to leave out. */
  names: string[];
  takesAlong: boolean;
}

/** Part of a failure response: the action can't start until the user has decided whether to commit these files. */
export interface UserFilesToConfirm {
  ownFiles?: string[];
  reworkedFiles?: string[];
}

/**
 * Part of a failure response: the action can't start until the user has decided whether to commit these files. The user
 * has left out at least one of them by committing only the staged changes.
 */
export interface UncommittedFilesToConfirm {
  uncommittedFiles?: string[];
}

/**
 * The maximum number of files or commits to list in a question to the user. Laying out many more would block the
 * window.
 */
export const MAX_NAMES_IN_QUESTION = 1000;

/**
 * Returns a message that lists the user's own files that a commit would include. The user then decides whether to
 * include them.
 */
export function describeUserFilesInCommit(
  { ownFiles = [], reworkedFiles = [] }: UserFilesToConfirm,
  formatFileNames = (names: readonly string[]) => names.join(', '),
): string {
  const isReworked = new Set(reworkedFiles);
  const untouched = ownFiles.filter((name) => !isReworked.has(name));
  const sentences = [
    untouched.length > 0 &&
      `The commit would include files that you have changed, but the agent has not: ${formatFileNames(untouched)}.`,
    reworkedFiles.length > 0 &&
      `The commit would include new files of yours that the agent has changed or moved: ${formatFileNames(reworkedFiles)}.`,
  ];
  return sentences.filter(Boolean).join(' ');
}

export interface GitActionRequest extends GitActionViewRequest {
  operation: GitOperation;
  prNumber?: number | string | null;
  /** The last commit of the pull request when the user saw it. The merge is refused if this has changed. */
  prHeadSha?: string | null;
  /** The branch that the user saw when the action began. */
  expectedBranch?: string | null;
  latestUserText?: string | null;
  /** The user's commit message. If it is absent, a model writes one. */
  commitMessage?: string;
  ownFiles?: UserFilesDecision;
  /**
   * Whether to commit the remaining files before a push, although the user has left out some of them by committing only
   * the staged changes. If this is undefined and there are such files, the user is asked.
   */
  includesUncommittedFiles?: boolean;
  /** Whether the window will push a new commit with the next action. Only used for the operation "commit". */
  isPushedNext?: boolean;
  /** Whether to also push the user's own commits that the chat's branch is based on. */
  sendsOwnCommits?: boolean;
  defaultModelSelection?: ModelSelection | null;
}

export type GitActionResult = IpcResult<{
  /** A sentence for the user. */
  message: string;
  /** Whether the action succeeded, but the user still has to do what `message` says. */
  hasMoreToDo?: boolean;
  /** Whether the action has created a commit, and therefore used the user's commit message. */
  hasCommitted?: boolean;
  pr?: PullRequestInfo;
}> &
  UserFilesToConfirm &
  UncommittedFilesToConfirm;

/** The result of a git action, and the checkout's new state if it could be read. */
export type GitActionAnswer = GitActionResult & {
  snapshot?: GitActionView;
  conversation?: ConversationRecord | null;
};

export type GitActionViewAnswer = IpcResult<{ conversation: ConversationRecord | null }> & {
  snapshot: GitActionView;
};

export interface GitActionViewEvent extends GitActionView {
  subscriptionId: string;
  scopeKey: string;
  conversation: ConversationRecord | null;
}

const onView = (name: string) =>
  createRequestChannel<[request: GitActionViewRequest], GitActionViewAnswer>(name, 1);

/** Channels for listing the git actions that are possible in a checkout, and for running these actions. */
export const gitActionChannels = {
  gitActionViewSnapshot: onView('project:git-action-view-snapshot'),
  gitActionViewRefresh: onView('project:git-action-view-refresh'),
  gitActionViewSubscribe: createRequestChannel<
    [request: GitActionViewRequest],
    IpcResult<{ subscriptionId: string }>
  >('project:git-action-view-subscribe', 1),
  gitActionViewEvent: createEventChannel<GitActionViewEvent>('project:git-action-view-event'),
  gitActionViewUnsubscribe: createRequestChannel<[subscriptionId: string], unknown>(
    'project:git-action-view-unsubscribe',
    1,
  ),
  gitActionRun: createRequestChannel<[request: GitActionRequest], GitActionAnswer>(
    'project:git-action-run',
    1,
  ),
  observeTaskPullRequests: createRequestChannel<
    [requests: readonly TaskPullRequestObservationQuery[]],
    IpcResult & { observations: TaskPullRequestObservationRecord[] }
  >('backend:observe-task-pull-requests', 1),
};
