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
import type { CollaboratorAccess } from '../../publishing/collaborator-access';
import type { SuppliedText } from '../../publishing/pull-request-text';
import type { CheckpointResult, CodeReviewAction } from './review-step';

/** A request to create a pull request. A missing title or description is drafted automatically. */
export interface PullRequestToCreate extends SuppliedText {
  commitMessage: string | null;
  branch: string;
  baseBranch: string;
  linkedPr?: number | null;
  draft?: boolean;
  /** Whether to allow a new pull request even if an earlier one of the branch was closed or merged. */
  allowCreateAfterClosed: boolean;
  /** Whether to fail if there is anything to commit or push. */
  requireAlreadyPushed?: boolean;
  /** Whether to leave uncommitted changes as they are, instead of committing them for the pull request. */
  keepsChangesUncommitted?: boolean;
  projectId: string | null;
  conversationId: string | null;
  conversationTitle: string | null;
  latestUserText: string | null;
  model_selection: ModelSelection | null;
  /** The permissions of the collaborator who sent the request. Undefined if this computer's user sent it. */
  guest?: CollaboratorAccess;
}

export interface PullRequestToMerge {
  number: number;
  method: 'squash' | 'merge' | 'rebase';
  /** The last commit that the user has seen. The merge is refused if there are newer ones. */
  expectedHead?: string;
  /** The only repository in which a pull request may be merged. */
  authorizedRepository?: string;
  /** Whether to merge only if the code is stored on Vostrel Git. */
  managedForgeOnly?: boolean;
  /** Whether a collaborator has sent the request. Messages then must not contain paths of this computer. */
  isForGuest?: boolean;
}

export interface BranchPullRequest {
  branch: string;
  /** The branch into which this one will be merged, or null if it isn't known. */
  baseBranch: string | null;
}

export type CreatedPullRequest =
  | IpcResult<{ pr?: PullRequestInfo; existing?: boolean; metadataUpdated?: boolean }>
  /** The branch already had a pull request. The user has to confirm that another one should be created. */
  | { success: false; error: string; priorPr: PullRequestInfo; needsClosedPrConfirmation: true };

/** The error if a pull request can't be created because its host isn't supported. */
export const HOSTED_ELSEWHERE = 'Create pull requests on the website that hosts this repository.';
export const PUSH_FIRST = `Push this branch first. ${HOSTED_ELSEWHERE}`;

export const NEW_COMMITS = 'This PR has new commits. Review them, then merge again.';

/** Reads and changes the pull requests of checkouts. `create` and `merge` lock the checkout themselves. */
export interface PullRequestService {
  /** Looks up the branch's pull request. Returns null if Vostrel doesn't support the git host. */
  lookUp(checkout: string, branch: BranchPullRequest): Promise<PullRequestLookup | null>;
  /**
   * Returns the newest pull request that has merged the branch into its base. Ignores newer ones that weren't merged.
   */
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
      /** The pull request, if the caller has just looked it up, so that it doesn't have to be requested again. */
      seen?: PullRequestInfo;
    },
  ): Promise<PullRequestMergeState>;
  create(checkout: string, request: PullRequestToCreate): Promise<CreatedPullRequest>;
  merge(
    checkout: string,
    request: PullRequestToMerge,
  ): Promise<IpcResult<{ pr?: PullRequestInfo; message: string; hasMoreToDo?: boolean }>>;
  /** Runs one step of the cloud service's code review. */
  review(checkout: string, checkpoint: CodeReviewAction): Promise<CheckpointResult>;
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
