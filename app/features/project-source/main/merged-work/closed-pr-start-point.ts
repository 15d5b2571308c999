import { getErrorMessage } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { PullRequestInfo, PullRequestMetadata } from '../../contract/pull-requests';
import { pushBaseBranch } from '../custody/push-base-branch';
import { readNamesOfFilesLeftUncommitted } from '../publishing/files-left-uncommitted';
import { listUncommittableChanges } from '../publishing/never-committed';
import { parseGitStatusOutput } from '../publishing/status-records';
import { validPrNumber } from '../workspace/actions/pull-request-metadata';
import { decodeGitPath } from '../workspace/checkpoints/checkpoint-git';
import {
  assertDeletedBranchWasMerged,
  detectDefaultBranch,
  findReplacementForDeletedBranch,
} from '../workspace/default-branch';
import { isMergedIntoBase } from '../workspace/merge-checks';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import { findUserFilesUnchangedByChat } from '../workspace/own-work/user-files';
import { listWorktrees } from '../workspace/worktrees/branches';
import { type Checkout, findCheckout } from '../workspace/worktrees/checkout';
import { fetchMergedPullRequestHead, findLastCommitMergedIntoTrunk } from './last-merged-commit';
import {
  findPullRequestRemote,
  freshlyFetchedTrunkCommit,
  type PullRequestRemote,
} from './merge-remote';

/** The commit and base branch from which a conversation continues after its pull request was closed. */
interface FreshStart {
  commit: string;
  baseBranch: string;
}

/** Returns the pull request that the conversation's record contains for a checkout, or null. */
function getLinkedPullRequest(
  { branch, repoRoot }: Checkout,
  { metadata }: ConversationRecord,
): PullRequestMetadata | null {
  const worktrees = (metadata?.worktrees?.items ?? []).filter(
    (worktree) => worktree.repo_root === repoRoot && worktree.branch === branch,
  );
  const paths = new Set(worktrees.map(({ path }) => path));
  if (paths.size > 1) {
    throw new Error('The selected checkout has conflicting worktree history.');
  }
  // The conversation and its worktree may each have a record of the pull request. Both must name the same one.
  const [link, ...otherLinks] = [
    metadata?.pull_request,
    ...worktrees.map((worktree) => worktree.pull_request),
  ]
    .filter((recorded) => !!recorded)
    .filter((recorded) => (recorded.branch ?? branch) === branch);
  if (!link) return null;
  if (otherLinks.some(({ number, url }) => number !== link.number || url !== link.url)) {
    throw new Error('The selected checkout has conflicting PR history.');
  }
  if (validPrNumber(link.number) && link.branch === branch) return link;
  throw new Error(
    'The linked PR does not match the selected branch. Select the checkout again before coding.',
  );
}

const CREATE_PULL_REQUEST = 'To keep this work, create a pull request in “Changes”.';

/** Reads the pull request that the conversation's record contains, and checks that it belongs to the checkout. */
async function readLinkedPullRequest(
  { path, branch }: Checkout,
  link: PullRequestMetadata,
  pullRequests: PullRequestService | undefined,
): Promise<PullRequestInfo | null> {
  const { number, base_branch: baseBranch = null, head_sha: head, url } = link;
  const unverified = 'The linked PR could not be verified for this checkout.';
  const response = await Promise.resolve(
    pullRequests?.readMergeState(path, { number, branch, baseBranch }),
  ).catch((error) => ({ success: false, error: getErrorMessage(error), pr: null }));
  if (!response?.success) {
    // If the pull request was open when it was last read, the conversation can continue in its current checkout.
    if (link.state.toUpperCase() === 'OPEN') return null;
    throw new Error([unverified, response?.error].filter(Boolean).join(' '));
  }
  const { pr } = response;
  if (pr?.number !== number || pr.headBranch !== branch) throw new Error(unverified);
  const hasSameAddress = !url || [pr.url, ...(pr.urlAliases ?? [])].includes(url);
  if (hasSameAddress) return pr;
  // If the repository was renamed, the pull request has another address, but can be recognized by its commit.
  if (head && pr.headSha === head) return pr;
  throw new Error(unverified);
}

/** Throws if the pull request doesn't belong to the repository to which the remote leads. */
function assertRepository({ repository = '' }: PullRequestInfo, remote: PullRequestRemote): void {
  const expected = remote.managedRepository ?? parseGitHubRepositoryFullName(remote.url);
  if (expected && isSameRepositoryName(expected, repository)) return;
  throw new Error('The linked PR repository could not be verified.');
}

/**
 * Returns whether the chat has no uncommitted changes. Ignores the user's changes that were copied into the worktree,
 * as long as the chat hasn't modified them, and files that the user has left uncommitted, because they are copied to
 * the next worktree. Doesn't ignore files of which another version is staged.
 */
async function isClean({ path }: Checkout): Promise<boolean> {
  const status = await runGit(
    [
      '--no-optional-locks',
      'status',
      '--porcelain=v2',
      '-z',
      '--no-renames',
      '--untracked-files=all',
    ],
    path,
    { preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES },
  );
  if (!status) return true;
  const unchangedUserFiles = await findUserFilesUnchangedByChat(path);
  const userFiles = new Set([...unchangedUserFiles.keys()].map(decodeGitPath));
  const filesLeftUncommitted = await readNamesOfFilesLeftUncommitted(path);
  // Vostrel never commits these changes, so they must not stop the chat from switching to a new branch.
  const uncommittablePaths = new Set(await listUncommittableChanges(path, status));
  return parseGitStatusOutput(status).files.every((file) => {
    if (uncommittablePaths.has(file.path)) return true;
    // If both the staged and the unstaged status code are set, the file was changed again after it was staged.
    const isOtherVersionStaged = file.kind !== 'untracked' && !file.codes.includes('.');
    const isIgnored = userFiles.has(file.path) || filesLeftUncommitted.has(file.path);
    return isIgnored && !isOtherVersionStaged;
  });
}

async function readState(checkout: Checkout) {
  const [isCheckoutClean, head, { branch }] = await Promise.all([
    isClean(checkout),
    runGit(['rev-parse', 'HEAD'], checkout.path),
    findCheckout(checkout.path, checkout.path),
  ]);
  return { isClean: isCheckoutClean, head, branch };
}

/** Returns whether the worktree is locked with `git worktree lock`. Git refuses to remove such a worktree. */
const isLocked = async ({ path }: Checkout): Promise<boolean> =>
  (await listWorktrees(path)).some((listed) => listed.path === path && listed.isLocked);

/** Fetches a branch, so that the conversation can continue from its latest commit. */
async function fetchStartPoint(
  { path }: Checkout,
  remote: PullRequestRemote,
  baseBranch: string,
): Promise<FreshStart> {
  const commit = await freshlyFetchedTrunkCommit(path, remote, baseBranch);
  // Updates the remote-tracking branch. Otherwise, commits that were merged on the host's website would count as the
  // chat's own.
  const remoteTrackingRef = `refs/remotes/${remote.name}/${baseBranch}`;
  await runGit(['update-ref', remoteTrackingRef, commit], path).catch(() => {});
  return { commit, baseBranch };
}

/** Fetches the branch that has replaced a deleted base branch. Returns null if there is none. */
async function fetchReplacementBranch(
  checkout: Checkout,
  remote: PullRequestRemote,
  deletedBranch: string,
  pr: PullRequestInfo,
): Promise<FreshStart | null> {
  const { path } = checkout;
  const git = (args: readonly string[]) => runGit(args, path);
  const successor = await findReplacementForDeletedBranch(path, git, deletedBranch);
  const branch = successor?.branch ?? (await detectDefaultBranch(path));
  if (!branch || branch === deletedBranch) return null;

  const startPoint = await fetchStartPoint(checkout, remote, branch);
  // No further check is needed if `successor` is known to contain the deleted branch's changes, or if the pull request
  // was closed without a merge.
  if (successor?.isMerged || pr.state !== 'MERGED') return startPoint;
  // The deleted branch has no remote-tracking branch either, so the last commit of the merged pull request is used
  // instead.
  const lastCommit = await fetchMergedPullRequestHead(path, remote, pr);
  if (lastCommit) {
    const deleted = { deletedBranch, lastCommit };
    await assertDeletedBranchWasMerged(path, deleted, { ...startPoint, branch });
  }
  return startPoint;
}

/** Fetches the base branch of a closed pull request. If it was deleted, fetches the branch that has replaced it. */
async function fetchBase(
  checkout: Checkout,
  remote: PullRequestRemote,
  baseBranch: string,
  pr: PullRequestInfo,
): Promise<FreshStart> {
  try {
    return await fetchStartPoint(checkout, remote, baseBranch);
  } catch (error) {
    const isDeleted = /couldn't find remote ref/.test(getErrorMessage(error));
    if (!isDeleted) throw error;
    const replacement = await fetchReplacementBranch(checkout, remote, baseBranch, pr);
    if (!replacement) throw error;
    return replacement;
  }
}

/**
 * After a conversation's pull request was closed or merged, returns the commit and base branch from which its next
 * branch starts. Returns null if the conversation can stay on its current branch.
 */
export async function closedPrStartPoint(
  checkout: Checkout,
  conversation: ConversationRecord,
  pullRequests: PullRequestService | undefined,
): Promise<FreshStart | null> {
  const link = getLinkedPullRequest(checkout, conversation);
  const pr = link && (await readLinkedPullRequest(checkout, link, pullRequests));
  if (!pr || !pullRequests) return null;
  const remote = await findPullRequestRemote(checkout.path);
  assertRepository(pr, remote);
  const { state, headSha, baseBranch } = pr;
  if (state === 'OPEN') return null;
  if (state !== 'CLOSED' && state !== 'MERGED') {
    throw new Error('The linked PR status could not be verified.');
  }
  if (!headSha || !baseBranch) {
    throw new Error('The closed PR head or base branch could not be verified.');
  }
  const initialState = await readState(checkout);
  if (initialState.branch !== checkout.branch) {
    throw new Error('The selected checkout changed before coding.');
  }
  if (!initialState.isClean || (await isLocked(checkout))) {
    const nextStep = initialState.isClean
      ? `Run git worktree unlock ${checkout.path}.`
      : CREATE_PULL_REQUEST;
    throw new Error(
      `The closed PR checkout has local changes or a worktree lock. Resolve them before coding. ${nextStep}`,
    );
  }
  if (remote.managedRepository) {
    // The conversation continues from the remote base branch, so the user's own commits must be pushed to it first.
    await pushBaseBranch({ root: checkout.path, remote }, baseBranch).catch(() => false);
  }
  const start = await fetchBase(checkout, remote, baseBranch, pr);
  if (initialState.head !== headSha) {
    const branches = { branch: checkout.branch, trunk: start.baseBranch };
    const lastMergedCommit = await findLastCommitMergedIntoTrunk(
      checkout.path,
      remote,
      branches,
      pullRequests,
    );
    const commits = {
      base: start.commit,
      head: initialState.head,
      lastSquashMergedCommit: lastMergedCommit,
    };
    const isMerged = await isMergedIntoBase(checkout.path, commits);
    if (!isMerged) {
      throw new Error(
        `The closed PR branch has commits after its PR head. Resolve them before coding. ${CREATE_PULL_REQUEST}`,
      );
    }
  }
  const finalState = await readState(checkout);
  if (
    finalState.branch !== initialState.branch ||
    finalState.head !== initialState.head ||
    !finalState.isClean
  ) {
    throw new Error(`The closed PR checkout changed while fetching ${start.baseBranch}.`);
  }
  return start;
}
