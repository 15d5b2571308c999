import type { IpcResult } from '../../../../../shared/ipc-result';
import type { ModelSelection } from '../../../../../shared/model-selection';
import type {
  PullRequestInfo,
  PullRequestLookup,
  PullRequestMergeState,
  RepositoryPullRequestDetails,
  RepositoryPullRequestFile,
  RepositoryPullRequestSummary,
} from '../../../contract/pull-requests';
import type { GuestView } from '../../publishing/guest-view';
import type { SuppliedText } from '../../publishing/pull-request-text';
import type { Checkpoint, CheckpointResult } from './checkpoint';

/** What is left empty is drafted. */
export interface CreatePullRequest extends SuppliedText {
  commitMessage: string | null;
  branch: string;
  baseBranch: string;
  /** The conversation's own: it may have been led into another branch on its host. */
  linkedPr?: number | null;
  draft?: boolean;
  /** Also when an earlier one of the branch was closed or merged. */
  allowCreateAfterClosed: boolean;
  /** Nothing may be committed or pushed for it. */
  requireAlreadyPushed?: boolean;
  /** Without it only a checkout that Vostrel keeps already can have one there. */
  projectId: string | null;
  conversationId: string | null;
  conversationTitle: string | null;
  latestUserText: string | null;
  model_selection: ModelSelection | null;
  /** Set when somebody else asks than the user of this computer. */
  guest?: GuestView;
}

export interface MergePullRequest {
  number: number;
  method: 'squash' | 'merge' | 'rebase';
  /** The commit that the user has seen; any other is refused. */
  expectedHead?: string;
  /** The only repository that may be changed. */
  authorizedRepository?: string;
  /** Only where Vostrel itself keeps the code. */
  managedForgeOnly?: boolean;
  /** Somebody else asks than the user of this computer, whose folders are not for him to know. */
  isForGuest?: boolean;
}

export interface BranchPullRequest {
  branch: string;
  /** Into which the branch is to go; null where nobody knows. */
  baseBranch: string | null;
}

export type CreatedPullRequest =
  | IpcResult<{ pr?: PullRequestInfo; existing?: boolean; metadataUpdated?: boolean }>
  /** The branch had one before, and the user has to want another. */
  | { success: false; error: string; priorPr: PullRequestInfo; needsClosedPrConfirmation: true };

/** Why no pull request can be created for a checkout whose `lookUp` answers null. */
export const HOSTED_ELSEWHERE = 'Create pull requests where this repository is hosted.';
export const PUSH_FIRST = `Push this branch first. ${HOSTED_ELSEWHERE}`;

export const NEW_COMMITS =
  'This PR has new commits since you looked at it. Look at them, then merge it again.';

/** The pull requests of checkouts. Both changes hold the checkout's lock themselves. */
export interface PullRequests {
  /** Null for a checkout whose pull requests are kept where nobody here can look. */
  lookUp(checkout: string, branch: BranchPullRequest): Promise<PullRequestLookup | null>;
  /** The branch's newest that was merged into the base, also when later ones were not. */
  findMerged(
    checkout: string,
    branch: { branch: string; baseBranch: string },
  ): Promise<PullRequestInfo | null>;
  readMergeState(
    checkout: string,
    request: {
      number: number;
      branch: string;
      baseBranch: string | null;
      /** As it was just looked up: a host that knows no more isn't asked again. */
      seen?: PullRequestInfo;
    },
  ): Promise<PullRequestMergeState>;
  create(checkout: string, request: CreatePullRequest): Promise<CreatedPullRequest>;
  merge(
    checkout: string,
    request: MergePullRequest,
  ): Promise<IpcResult<{ pr?: PullRequestInfo; message: string; hasMoreToDo?: boolean }>>;
  /** One step of the cloud service's own review. */
  review(checkout: string, checkpoint: Checkpoint): Promise<CheckpointResult>;
  list(
    checkout: string,
    numbers: readonly number[],
  ): Promise<
    IpcResult<{
      pullRequests: RepositoryPullRequestSummary[];
      failedNumbers: number[];
      truncated: false;
    }>
  >;
  readDetails(
    checkout: string,
    number: number,
  ): Promise<IpcResult<{ pullRequest: RepositoryPullRequestDetails }>>;
  readFiles(
    checkout: string,
    number: number,
  ): Promise<
    IpcResult<{ files: RepositoryPullRequestFile[]; filesWarning?: string; filesError?: string }>
  >;
}
