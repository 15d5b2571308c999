import type { PullRequestPromptContext } from 'vostrel-sidecar-runtime/services/prompt-runtime-context';
import { withDeadline } from '../../../../../../base/common/deadline';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import {
  readAndClearRepairNoteForUser,
  repairCheckoutAfterPowerCut,
  restoreStagedFilesAfterCrash,
} from '../../../../../../base/node/git';
import { createIpcFailure } from '../../../../../shared/ipc-failure';
import type { UnpushedBase } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { GitPublishState } from '../../../contract/publish-state';
import type {
  PullRequestInfo,
  PullRequestLookup,
  PullRequestMergeState,
} from '../../../contract/pull-requests';
import {
  hasCommitsToPush,
  isCheckoutAheadOfBranch,
  readGitPublishState,
} from '../../publishing/publish-state';
import { buildLocalContext, contextToMetadata } from '../git-context';
import { validateRegisteredProject } from '../validate-project';
import { mergeLiveGitMetadata } from './git-metadata';
import { type ObservationTimes, prPromptContext } from './prompt-git-context';
import type { PullRequestService } from './pull-requests';
import { findUnpushedBaseCommits } from './unpushed-base';

const GIT_CONTEXT_CACHE_STALE_MS = 30_000;
const GIT_CONTEXT_CACHE_TTL_MS = 300_000;
/**
 * The time limit for reading a pull request. It is short, because the user is waiting for the state of the checkout.
 */
const PULL_REQUEST_TIMEOUT_MS = 4000;

/** The part of a checkout's state that is known before git has compared the files. */
export interface GitContextProgressSnapshot {
  key: string;
  projectPath: string;
  git: ConversationGitMetadata;
}

interface SeenPullRequest {
  pr: PullRequestInfo | null;
  /** Null if no pull request was looked up. */
  prLookup: PullRequestLookup | null;
  mergeState: PullRequestMergeState | null;
  unpushedBase: UnpushedBase | null;
}

/** The git state of a checkout at one moment. */
export interface GitContextSnapshot
  extends GitContextProgressSnapshot,
    SeenPullRequest,
    ObservationTimes {
  publishState: GitPublishState & { success: true };
  /** Whether the branch has unpushed commits that aren't in its base branch either. */
  hasCommitsToPush: boolean;
  prContext: PullRequestPromptContext | null;
}

export interface SnapshotServices {
  isProjectRootRegistered: (path: string) => boolean;
  /** Missing if pull requests can't be read. */
  pullRequests?: PullRequestService;
  tellUser?: (message: string) => void;
  now: () => number;
}

export interface SnapshotRequest {
  key: string;
  projectPath: string;
  /** The git metadata that is stored with the conversation. */
  stored?: ConversationGitMetadata | null;
  /** The previous snapshot, parts of which are reused if the branch hasn't changed. */
  previousSnapshot: GitContextSnapshot | null;
  onProgress: (snapshot: GitContextProgressSnapshot) => void;
}

/** Calls `ask`, and returns its result, or a failure if it throws. If it takes too long, returns `late`. */
function withTimeLimit<Answer, Late>(ask: () => Promise<Answer>, late: Late) {
  const read = () => ask().catch((error: unknown) => createIpcFailure(getErrorMessage(error)));
  return withDeadline(read, PULL_REQUEST_TIMEOUT_MS, '').catch(() => late);
}

/** Looks up the branch's pull request. Never throws, because the snapshot must be created even if the lookup fails. */
async function findPullRequest(
  checkout: string,
  git: ConversationGitMetadata,
  pullRequests: PullRequestService | undefined,
): Promise<SeenPullRequest> {
  const { branch, base_branch } = git;
  if (!pullRequests || !branch || branch === 'HEAD') {
    return { pr: null, prLookup: null, mergeState: null, unpushedBase: null };
  }
  const baseBranch = base_branch || null;
  const prLookup = await withTimeLimit(
    () => pullRequests.lookUp(checkout, { branch, baseBranch }),
    createIpcFailure('Pull requests could not be loaded in time.'),
  );
  const pr = (prLookup?.success && 'pr' in prLookup && prLookup.pr) || null;
  const unpushedBase = await findUnpushedBaseCommits(checkout, git, prLookup);
  if (pr?.state !== 'OPEN') return { pr, prLookup, mergeState: null, unpushedBase };
  const request = { number: pr.number, branch, baseBranch, seen: pr };
  const mergeState = await withTimeLimit(
    () => pullRequests.readMergeState(checkout, request),
    null,
  );
  return { pr, prLookup, mergeState, unpushedBase };
}

/** Creates a snapshot from the data that was read about a checkout, and sets how long it is valid. */
function snapshotOf(
  seen: GitContextProgressSnapshot & SeenPullRequest & Pick<GitContextSnapshot, 'hasCommitsToPush'>,
  state: GitPublishState,
  now: number,
): GitContextSnapshot {
  const timeIn = (ms: number) => new Date(now + ms).toISOString();
  const publishState = { ...state, success: true as const };
  const observedAt = timeIn(0);
  return {
    ...seen,
    publishState,
    prContext: prPromptContext(seen.prLookup, { ...seen, publishState, observedAt }),
    observedAt,
    staleAfter: timeIn(GIT_CONTEXT_CACHE_STALE_MS),
    expiresAt: timeIn(GIT_CONTEXT_CACHE_TTL_MS),
  };
}

/**
 * Reads the branch, changes and pull request of a checkout. Changes nothing, except that it repairs damage by a power
 * cut or a killed git process.
 */
export async function readCheckoutSnapshot(
  { key, projectPath, stored, previousSnapshot, onProgress }: SnapshotRequest,
  { isProjectRootRegistered, pullRequests, tellUser, now }: SnapshotServices,
): Promise<GitContextSnapshot> {
  const project = validateRegisteredProject(projectPath, isProjectRootRegistered, true);
  if (!project.success) throw new Error(project.error);
  await repairCheckoutAfterPowerCut(projectPath);
  const repairNote = readAndClearRepairNoteForUser(projectPath);
  if (repairNote) tellUser?.(repairNote);
  await restoreStagedFilesAfterCrash(projectPath);
  if (previousSnapshot) {
    onProgress({ key, projectPath, git: previousSnapshot.git });
    const state = await readGitPublishState(projectPath);
    // If the branch hasn't changed, reuses its base branch and pull request from the previous snapshot.
    const isSameBranch = state.branch === previousSnapshot.git.branch;
    if (isSameBranch) return snapshotOf({ ...previousSnapshot, projectPath }, state, now());
  }
  const knownBase = stored?.mode === 'worktree' ? stored.base_branch : null;
  const currentGit = contextToMetadata(await buildLocalContext(projectPath, knownBase));
  const progress = { key, projectPath, git: mergeLiveGitMetadata(stored, currentGit) };
  onProgress(progress);
  const [state, pullRequest] = await Promise.all([
    readGitPublishState(projectPath),
    findPullRequest(projectPath, progress.git, pullRequests),
  ]);
  const { base_branch: base } = progress.git;
  const hasCommits =
    (await hasCommitsToPush(projectPath, state)) &&
    (!base || (await isCheckoutAheadOfBranch(projectPath, base)));
  return snapshotOf({ ...progress, ...pullRequest, hasCommitsToPush: hasCommits }, state, now());
}
