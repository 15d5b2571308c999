import type {
  TaskPullRequestObservationQuery,
  TaskPullRequestObservationRecord,
} from '../../../shared/background-task';
import { event, request } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ModelSelection } from '../../../shared/model-selection';
import type { ConversationRecord } from './conversation-record';
import type { ConversationGitMetadata } from './git-context';
import type { GitPublishState } from './publish-state';
import type { PullRequestInfo, PullRequestMergeState } from './pull-requests';

/** What the host of pull requests lacks of the branch into which they go. */
export interface UnpushedBase {
  branch: string;
  /** Of the user's own. */
  commitCount: number;
  /** It has no such branch, and so can't have a pull request into it. */
  isMissing?: true;
}

/** What a conversation's checkout is like, and what can be done with it now. */
export interface GitActionView {
  /** "cached" when an older look stands in for the one that was asked for. */
  freshness: 'fresh' | 'cached';
  isRefreshing: boolean;
  canRunGitAction: boolean;
  isReadingPublishState: boolean;
  isDiscoveringPr: boolean;
  scopedPrInfo: PullRequestInfo | null;
  git: ConversationGitMetadata | null;
  publishState: (GitPublishState & { success: true }) | null;
  mergeState: PullRequestMergeState | null;
  /** Null where it lacks nothing. */
  unpushedBase?: UnpushedBase | null;
  commitDisabled: boolean;
  commitDisabledReason?: string;
  pushDisabled: boolean;
  pushDisabledReason?: string;
  createPrDisabled: boolean;
  createPrDisabledReason?: string;
  /** Its pull requests are created elsewhere, where the branch has to be first. */
  needsPushForPr?: boolean;
  mergePrDisabled: boolean;
  mergePrDisabledReason?: string;
  /** "NOT_A_REPO", "WORKTREE_MISSING", or what kept the view from being made. */
  errorCode: string | null;
  notARepo: boolean;
}

export interface GitActionViewRequest {
  conversationId?: string | null;
  projectPath?: string | null;
  /** Names a conversation that is reached through the cloud service alone. */
  remoteConversationId?: string | null;
}

export type GitOperation =
  | 'commit'
  | 'commit-staged'
  | 'push'
  | 'push-base'
  | 'create-pr'
  | 'merge-pr'
  /** The chat goes on without what its user has taken back on his branch. */
  | 'leave-taken-back';

/** What the user has said of his own files, which lie in a chat's worktree as they came along. */
export interface OwnFilesAnswer {
  /** About which he was asked. */
  names: string[];
  takesAlong: boolean;
}

/** Goes with a failure: nothing is done before the user has said whether these files go along. */
export interface OwnFilesQuestion {
  ownFiles?: string[];
  /** Of these the ones that he has never committed, and that the chat has changed or moved. */
  reworkedFiles?: string[];
}

export interface GitActionRequest extends GitActionViewRequest {
  operation: GitOperation;
  prNumber?: number | string | null;
  /** The commit of the pull request that the user has seen; another one is not merged. */
  prHeadSha?: string | null;
  /** What the user saw when the action began. */
  expectedBranch?: string | null;
  latestUserText?: string | null;
  /** The user's own words for what is committed; a model finds some where there are none. */
  commitMessage?: string;
  ownFiles?: OwnFilesAnswer;
  /** Also what the user has committed where the chat began, and not pushed. */
  sendsOwnCommits?: boolean;
  defaultModelSelection?: ModelSelection | null;
}

export type GitActionResult = IpcResult<{
  /** A sentence for the user. */
  message: string;
  /** It is done, and the sentence says what is left to the user. */
  hasMoreToDo?: boolean;
  pr?: PullRequestInfo;
}> &
  OwnFilesQuestion;

/** The state after the action, where it could be read. */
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
  request<[request: GitActionViewRequest], GitActionViewAnswer>(name, 1);

/** What can be done with a checkout next, and the doing. */
export const gitActionChannels = {
  gitActionViewSnapshot: onView('project:git-action-view-snapshot'),
  gitActionViewRefresh: onView('project:git-action-view-refresh'),
  gitActionViewSubscribe: request<
    [request: GitActionViewRequest],
    IpcResult<{ subscriptionId: string }>
  >('project:git-action-view-subscribe', 1),
  gitActionViewEvent: event<GitActionViewEvent>('project:git-action-view-event'),
  gitActionViewUnsubscribe: request<[subscriptionId: string], unknown>(
    'project:git-action-view-unsubscribe',
    1,
  ),
  gitActionRun: request<[request: GitActionRequest], GitActionAnswer>('project:git-action-run', 1),
  observeTaskPullRequests: request<
    [requests: readonly TaskPullRequestObservationQuery[]],
    IpcResult & { observations: TaskPullRequestObservationRecord[] }
  >('backend:observe-task-pull-requests', 1),
};
