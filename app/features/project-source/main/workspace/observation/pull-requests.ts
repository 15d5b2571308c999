import type { IpcResult } from '../../../../../shared/ipc-result';
import type { ModelSelection } from '../../../../../shared/model-selection';
import type {
  PullRequestInfo,
  PullRequestLookup,
  PullRequestMergeState,
} from '../../../contract/pull-requests';

/** What is left empty is drafted. */
export interface CreatePullRequest {
  title: string | null;
  body: string | null;
  commitMessage: string | null;
  branch: string;
  baseBranch: string;
  /** Also when an earlier one of the branch was closed or merged. */
  allowCreateAfterClosed: boolean;
  /** Nothing may be committed or pushed for it. */
  requireAlreadyPushed?: boolean;
  conversationId: string | null;
  conversationTitle: string | null;
  latestUserText: string | null;
  model_selection: ModelSelection | null;
}

export interface MergePullRequest {
  number: number;
  method: 'squash';
  /** The only repository that may be changed. */
  authorizedRepository?: string;
  /** Only where Vostrel itself keeps the code. */
  managedForgeOnly?: boolean;
}

export interface BranchPullRequest {
  branch: string;
  /** Into which the branch is to go; null where nobody knows. */
  baseBranch: string | null;
}

/** The pull requests of checkouts. Both changes hold the checkout's lock themselves. */
export interface PullRequests {
  /** Null for a checkout that has none. */
  lookUp(checkout: string, branch: BranchPullRequest): Promise<PullRequestLookup | null>;
  readMergeState(
    checkout: string,
    request: { number: number; branch: string; baseBranch: string | null },
  ): Promise<PullRequestMergeState>;
  /** Absent while none can be created. */
  create?(
    checkout: string,
    request: CreatePullRequest,
  ): Promise<IpcResult<{ pr?: PullRequestInfo; existing?: boolean }>>;
  merge(checkout: string, request: MergePullRequest): Promise<IpcResult<{ pr?: PullRequestInfo }>>;
}
