import { messageOf } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { PullRequestInfo, PullRequestMetadata } from '../../contract/pull-requests';
import { pushBaseBranch } from '../custody/push-base-branch';
import { listUncommittableChanges } from '../publishing/never-committed';
import { parseStatusRecords } from '../publishing/status-records';
import { validPrNumber } from '../workspace/actions/pull-request-metadata';
import { decodeGitPath } from '../workspace/checkpoints/checkpoint-git';
import {
  assertDeletedBranchWasMerged,
  detectDefaultBranch,
  findReplacementForDeletedBranch,
} from '../workspace/default-branch';
import { isMergedIntoBase } from '../workspace/merge-checks';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import { findUnchangedUserFiles } from '../workspace/own-work/user-files';
import { listWorktrees } from '../workspace/worktrees/branches';
import { type Checkout, findCheckout } from '../workspace/worktrees/checkout';
import { fetchMergedPullRequestHead, findLastMergedCommit } from './last-merged-commit';
import { findMergeRemote, freshlyFetchedTrunkCommit, type MergeRemote } from './merge-remote';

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
  const items = (metadata?.worktrees?.items ?? []).filter(
    (item) => item.repo_root === repoRoot && item.branch === branch,
  );
  if (new Set(items.map((item) => item.path)).size > 1) {
    throw new Error('The selected checkout has conflicting worktree history.');
  }
  // Ignores pull requests of other branches that were checked out in the same folder before.
  const links = [metadata?.pull_request, ...items.map((item) => item.pull_request)];
  const [first, ...others] = links.flatMap((link) =>
    link && (link.branch ?? branch) === branch ? [link] : [],
  );
  if (!first) return null;
  if (others.some(({ number, url }) => number !== first.number || url !== first.url)) {
    throw new Error('The selected checkout has conflicting PR history.');
  }
  if (validPrNumber(first.number) && first.branch === branch) return first;
  throw new Error(
    'The linked PR does not match the selected branch. Select the checkout again before coding.',
  );
}

const CREATE_PULL_REQUEST = 'To do so, create another pull request in “Changes”.';

/**
 * Reads the linked pull request from the git host. If that fails, returns null for a pull request that was last known
 * to be open, and throws otherwise.
 */
async function readLinkedPullRequest(
  { path, branch }: Checkout,
  link: PullRequestMetadata,
  pullRequests: PullRequestService | undefined,
): Promise<PullRequestInfo | null> {
  const { number, base_branch: baseBranch = null, head_sha: head, url } = link;
  const unverified = 'The linked PR could not be verified for this checkout.';
  const response = await Promise.resolve(
    pullRequests?.readMergeState(path, { number, branch, baseBranch }),
  ).catch((error) => ({ success: false, error: messageOf(error), pr: null }));
  if (!response?.success) {
    if (link.state.toUpperCase() === 'OPEN') return null;
    throw new Error([unverified, response?.error].filter(Boolean).join(' '));
  }
  const { pr } = response;
  // If the repository was renamed, the pull request has another address. It is then recognized by its commit.
  const isLinked =
    pr?.number === number &&
    pr.headBranch === branch &&
    (!url || [pr.url, ...(pr.urlAliases ?? [])].includes(url) || (head && pr.headSha === head));
  if (isLinked) return pr;
  throw new Error(unverified);
}

function assertRepository({ repository = '' }: PullRequestInfo, remote: MergeRemote): void {
  const expected = remote.managedRepository ?? parseGitHubRepositoryFullName(remote.url);
  if (expected && isSameRepositoryName(expected, repository)) return;
  throw new Error('The linked PR repository could not be verified.');
}

const gitIn =
  ({ path }: Checkout) =>
  (...args: string[]) =>
    runGit(args, path);

/**
 * Returns whether the chat has no uncommitted changes. Ignores the user's changes that were copied into the worktree,
 * as long as the chat hasn't modified them or staged another version of them.
 */
async function isClean({ path }: Checkout): Promise<boolean> {
  const list = ['status', '--porcelain=v2', '-z', '--no-renames', '--untracked-files=all'];
  const whole = { preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const status = await runGit(['--no-optional-locks', ...list], path, whole);
  if (!status) return true;
  const own = new Set([...(await findUnchangedUserFiles(path)).keys()].map(decodeGitPath));
  const neverCommitted = new Set(await listUncommittableChanges(path, status));
  return parseStatusRecords(status).files.every((file) => {
    const hasOtherStaged = file.kind !== 'untracked' && !file.codes.includes('.');
    return neverCommitted.has(file.path) || (own.has(file.path) && !hasOtherStaged);
  });
}

async function readState(checkout: Checkout) {
  const [isAllDone, head, current] = await Promise.all([
    isClean(checkout),
    gitIn(checkout)('rev-parse', 'HEAD'),
    findCheckout(checkout.path, checkout.path),
  ]);
  return { isClean: isAllDone, head, branch: current.branch };
}

/** Returns whether the worktree is locked with `git worktree lock`. Git refuses to remove such a worktree. */
const isLocked = async ({ path }: Checkout): Promise<boolean> =>
  (await listWorktrees(path)).some((listed) => listed.path === path && listed.isLocked);

async function fetchBase(
  checkout: Checkout,
  remote: MergeRemote,
  baseBranch: string,
  pr: PullRequestInfo,
): Promise<FreshStart> {
  const start = async (branch: string) => {
    const commit = await freshlyFetchedTrunkCommit(checkout.path, remote, branch);
    // Updates the remote-tracking branch. Otherwise, commits that were merged on the host's website would count as the
    // chat's own.
    const known = `refs/remotes/${remote.name}/${branch}`;
    await gitIn(checkout)('update-ref', known, commit).catch(() => {});
    return { commit, baseBranch: branch };
  };
  try {
    return await start(baseBranch);
  } catch (error) {
    const isGone = /couldn't find remote ref/.test(messageOf(error));
    if (!isGone) throw error;
    const git = (args: readonly string[]) => runGit(args, checkout.path);
    const successor = await findReplacementForDeletedBranch(checkout.path, git, baseBranch);
    const trunk = successor ?? (await detectDefaultBranch(checkout.path));
    if (!trunk || trunk === baseBranch) throw error;
    const freshStart = await start(trunk);
    // If git has deleted its remote-tracking branch of the old base, the merged pull request's last commit shows
    // whether the new base contains its changes.
    const lastCommit =
      !successor &&
      pr.state === 'MERGED' &&
      (await fetchMergedPullRequestHead(checkout.path, remote, pr));
    if (lastCommit) {
      await assertDeletedBranchWasMerged(
        checkout.path,
        { gone: baseBranch, last: lastCommit },
        { ...freshStart, branch: trunk },
      );
    }
    return freshStart;
  }
}

/**
 * Returns where a conversation continues after its pull request was closed or merged, or null if it stays in its
 * checkout. Fails if the checkout contains changes that are in no pull request.
 */
export async function closedPrStartPoint(
  checkout: Checkout,
  conversation: ConversationRecord,
  pullRequests: PullRequestService | undefined,
): Promise<FreshStart | null> {
  const link = getLinkedPullRequest(checkout, conversation);
  const pr = link && (await readLinkedPullRequest(checkout, link, pullRequests));
  if (!pr || !pullRequests) return null;
  const remote = await findMergeRemote(checkout.path);
  assertRepository(pr, remote);
  const { state, headSha, baseBranch } = pr;
  if (state === 'OPEN') return null;
  if (state !== 'CLOSED' && state !== 'MERGED') {
    throw new Error('The linked PR status could not be verified.');
  }
  if (!headSha || !baseBranch) {
    throw new Error('The closed PR head or base branch could not be verified.');
  }
  const before = await readState(checkout);
  if (before.branch !== checkout.branch) {
    throw new Error('The selected checkout changed before coding.');
  }
  if (!before.isClean || (await isLocked(checkout))) {
    const nextStep = before.isClean
      ? `Run git worktree unlock ${checkout.path}.`
      : CREATE_PULL_REQUEST;
    throw new Error(
      `The closed PR checkout has local changes or a worktree lock. Resolve them before coding. ${nextStep}`,
    );
  }
  if (remote.managedRepository) {
    // Pushes the user's own commits on the base branch, so that the conversation continues with them.
    await pushBaseBranch({ root: checkout.path, remote }, baseBranch).catch(() => false);
  }
  const start = await fetchBase(checkout, remote, baseBranch, pr);
  if (before.head !== headSha) {
    const sides = { branch: checkout.branch, trunk: start.baseBranch };
    const known = await findLastMergedCommit(checkout.path, remote, sides, pullRequests);
    const commits = { base: start.commit, head: before.head, known };
    if (!(await isMergedIntoBase(checkout.path, commits))) {
      throw new Error(
        `The closed PR branch has commits after its PR head. Resolve them before coding. ${CREATE_PULL_REQUEST}`,
      );
    }
  }
  const now = await readState(checkout);
  if (now.branch === before.branch && now.head === before.head && now.isClean) return start;
  throw new Error(`The closed PR checkout changed while fetching ${start.baseBranch}.`);
}
