import { isRecord } from '../../../../../../base/common/is-record';
import {
  getNameOfUnfinishedGitOperation,
  mustShowGitErrorToUser,
} from '../../../../../../base/node/git';
import type { GitActionView } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { GitPublishState } from '../../../contract/publish-state';
import type { PullRequestInfo, PullRequestLookup } from '../../../contract/pull-requests';
import { NO_LOCAL_BRANCH } from '../git-context';
import type {
  GitContextProgressSnapshot,
  GitContextSnapshot,
} from '../observation/checkout-snapshot';
import type { GitContextService } from '../observation/git-context-service';
import { HOSTED_ELSEWHERE, PUSH_FIRST } from '../observation/pull-requests';

const STATUS_UNAVAILABLE = 'Git status is unavailable.';
const NO_PULL_REQUEST = 'No open PR found for this branch.';
const NEEDS_COMMIT = 'Create an initial commit before using this action.';
const READING = 'Reading Git status…';

/** Returns a view without any available actions, for a checkout that can't be read. */
export const emptyView = (known: Partial<GitActionView> = {}): GitActionView => ({
  freshness: 'fresh',
  isRefreshing: false,
  canRunGitAction: false,
  isReadingPublishState: false,
  isDiscoveringPr: false,
  scopedPrInfo: null,
  git: null,
  publishState: null,
  mergeState: null,
  commitDisabled: true,
  commitDisabledReason: STATUS_UNAVAILABLE,
  pushDisabled: true,
  pushDisabledReason: STATUS_UNAVAILABLE,
  createPrDisabled: true,
  mergePrDisabled: true,
  mergePrDisabledReason: NO_PULL_REQUEST,
  errorCode: null,
  notARepo: false,
  ...known,
});

export type ObservedCheckout = Pick<
  GitContextSnapshot,
  'git' | 'publishState' | 'hasCommitsToPush' | 'pr' | 'prLookup' | 'mergeState' | 'unpushedBase'
>;

interface ViewFacts {
  freshness?: GitActionView['freshness'];
  isRefreshing?: boolean;
}

/** Returns why there is nothing to push, or undefined if there is something. */
function findPushBlock({ hasChanges, hasHead, ahead }: GitPublishState): string | undefined {
  if (!hasHead) return NEEDS_COMMIT;
  // Uncommitted changes also count as something to push, because the “Push” action commits them first.
  const hasSomethingToPush = hasChanges || ahead > 0;
  return hasSomethingToPush ? undefined : 'No changes to push.';
}

/**
 * Returns why an open pull request can't be merged. Returns undefined if it can be merged, or if its state is unknown.
 */
function findMergeStateBlock(mergeState: ObservedCheckout['mergeState']): string | undefined {
  if (!mergeState || mergeState.canMerge) return undefined;
  return mergeState.reason || mergeState.error || 'This PR is not ready to merge.';
}

/** Returns which actions a checkout allows, and the reasons why others are disabled. */
export function viewFromSnapshot(
  { git, publishState, hasCommitsToPush, pr, prLookup, mergeState, unpushedBase }: ObservedCheckout,
  { freshness = 'fresh', isRefreshing = false }: ViewFacts = {},
): GitActionView {
  const { hasChanges, hasHead, areChangesKeptUncommitted } = publishState;
  const isOpen = pr?.state === 'OPEN';
  const mergeBlock = isOpen ? findMergeStateBlock(mergeState) : undefined;
  const pushBlock = findPushBlock(publishState);

  // We can't look up pull requests on unsupported hosts. Users push their branch and open the pull request on the
  // website.
  const isUnsupportedHost = !prLookup;
  const needsPushForPr =
    hasHead &&
    isUnsupportedHost &&
    ((hasChanges && !areChangesKeptUncommitted) || hasCommitsToPush);
  let createPrBlock: string | undefined;
  if (!hasHead) createPrBlock = NEEDS_COMMIT;
  else if (isUnsupportedHost) createPrBlock = needsPushForPr ? PUSH_FIRST : HOSTED_ELSEWHERE;
  return {
    freshness,
    isRefreshing,
    git,
    publishState,
    mergeState,
    unpushedBase,
    hasCommitsToPush,
    canRunGitAction: true,
    isReadingPublishState: false,
    isDiscoveringPr: false,
    scopedPrInfo: pr,
    commitDisabled: !hasChanges,
    commitDisabledReason: hasChanges ? undefined : 'No local changes to commit.',
    pushDisabled: pushBlock !== undefined,
    pushDisabledReason: pushBlock,
    createPrDisabled: createPrBlock !== undefined,
    createPrDisabledReason: createPrBlock,
    needsPushForPr,
    mergePrDisabled: !isOpen || !git.branch || mergeBlock !== undefined,
    mergePrDisabledReason: isOpen ? mergeBlock : NO_PULL_REQUEST,
    errorCode: null,
    notARepo: false,
  };
}

/** Returns the view to show while the checkout is still being read. */
export const viewFromProgressSnapshot = ({ git }: GitContextProgressSnapshot): GitActionView =>
  emptyView({
    git,
    isRefreshing: true,
    canRunGitAction: true,
    isReadingPublishState: true,
    isDiscoveringPr: true,
    commitDisabledReason: READING,
    pushDisabledReason: READING,
    createPrDisabledReason: READING,
  });

function codeOfFailure(error = ''): 'NOT_A_REPO' | 'WORKTREE_MISSING' | null {
  if (/not a git repository/i.test(error)) return 'NOT_A_REPO';
  const isFolderMissing = /ENOENT|no such file or directory|does not exist/i.test(error);
  return isFolderMissing ? 'WORKTREE_MISSING' : null;
}

const BISECTING = 'A git bisect is in progress. Run git bisect reset first.';
const NO_BRANCH = 'No branch is checked out. Ask the agent to check out a branch.';

/** Returns which unfinished git operation blocks the checkout, or an empty string if there is none. */
export function explainUnfinishedOperation(checkout: string): string {
  const operation = getNameOfUnfinishedGitOperation(checkout);
  if (operation === 'bisect') return BISECTING;
  return operation ? `A ${operation} is in progress. Ask the agent to finish it first.` : '';
}

/**
 * Returns the reason why the “Commit” action is disabled. Gives details only if the user can fix the problem, and
 * otherwise a general message.
 */
function explainDisabledCommit(projectPath: string, error = ''): string {
  if (mustShowGitErrorToUser(error)) return error;
  if (error !== NO_LOCAL_BRANCH) return STATUS_UNAVAILABLE;
  return explainUnfinishedOperation(projectPath) || NO_BRANCH;
}

export interface GitActionViewRead {
  snapshot: GitActionView;
  prLookup: PullRequestLookup | null;
  stale: boolean;
  refreshInProgress: boolean;
}

export interface ViewReadOptions {
  gitContextService: GitContextService;
  /** The git metadata that is stored with the conversation. */
  existingGitMetadata?: ConversationGitMetadata | null;
  /**
   * The last known pull request. It is shown while the git host is unavailable, unless another branch is checked out.
   */
  knownPullRequest?: PullRequestInfo | null;
  forceRefresh?: boolean;
  filesOnly?: boolean;
  onProgress?: (view: GitActionView) => void;
}

export async function readGitActionViewForProject(
  projectPath: string,
  {
    gitContextService,
    existingGitMetadata,
    knownPullRequest,
    onProgress,
    ...options
  }: ViewReadOptions,
): Promise<GitActionViewRead> {
  const read = await gitContextService.get(projectPath, {
    ...options,
    git: existingGitMetadata,
    allowCachedFallback: true,
    ...(onProgress && {
      onProgress: (progress) => onProgress(viewFromProgressSnapshot(progress)),
    }),
  });
  const { snapshot, stale = false, refreshInProgress = false } = read;
  if (snapshot) {
    const hasLookupFailed = snapshot.prLookup?.success === false;
    const isOnKnownBranch = knownPullRequest?.headBranch === snapshot.git.branch;
    const pr = hasLookupFailed && isOnKnownBranch ? knownPullRequest : snapshot.pr;
    const view = viewFromSnapshot(
      { ...snapshot, pr },
      { freshness: stale ? 'cached' : 'fresh', isRefreshing: refreshInProgress },
    );
    return { snapshot: view, prLookup: snapshot.prLookup, stale, refreshInProgress };
  }
  const errorCode = codeOfFailure(read.error);
  const isLost = errorCode === 'WORKTREE_MISSING' && existingGitMetadata?.mode === 'worktree';
  const reason = explainDisabledCommit(projectPath, read.error);
  const view = emptyView({
    commitDisabledReason: reason,
    pushDisabledReason: reason,
    errorCode,
    notARepo: errorCode === 'NOT_A_REPO',
    git: isLost ? existingGitMetadata : null,
  });
  return { snapshot: view, prLookup: null, stale: false, refreshInProgress };
}

/** Returns a key that identifies the content of a view, regardless of when it was read. */
export function gitActionViewEventKey({ git, ...view }: GitActionView): string {
  const viewWithoutTime = { ...view, git: git && { ...git, updated_at: '' } };
  return JSON.stringify(viewWithoutTime, (_name, value) =>
    isRecord(value)
      ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
      : value,
  );
}

/** Throws if the checked-out branch is no longer the one that the user saw. */
export function assertBranchStillMatches(
  expected: { branch?: string | null },
  current: { branch?: string | null },
): void {
  const expectedName = expected.branch || 'detached HEAD';
  const currentName = current.branch || 'detached HEAD';
  if (expectedName === currentName) return;
  throw new Error(
    `The checked-out branch changed from ${expectedName} to ${currentName}. Git action stopped so it does not affect the wrong branch. Try again to run it on the current branch.`,
  );
}
