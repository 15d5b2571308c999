import {
  GIT_HOOK_TIMEOUT_MS,
  getRepositoryForMerge,
  hasGitCommandSucceeded,
  isolatedFromInheritedRepository,
  mergeTrees,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import type { PinnedRemote } from '../custody/pinned-remote';
import { recordBranchToPull } from '../merged-work/pending-updates';
import { findAuthorOptionsForCommit, type GitIdentity } from '../publishing/commit';
import { GitBranchSyncError } from '../publishing/push';
import { getRewrittenBranchMessage } from '../publishing/replaced-commit';
import { excludePlainMerges, findUnmergedCommits } from '../workspace/own-work/changed-lines';
import { readCommitLog } from '../workspace/worktrees/commit-log';

export class WorktreePromotionError extends Error {
  override readonly name = 'WorktreePromotionError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** Creates the error if a project has no branch from which it could be deployed. */
export const createMissingBranchError = (repository: 'repository' | 'GitHub repository') =>
  new WorktreePromotionError(
    'DEPLOYMENT_BRANCH_MISSING',
    `The connected ${repository} does not have a main or master branch to deploy.`,
  );

export interface DeploymentMerge {
  /** Any checkout of the project's repository. */
  root: string;
  commit: string;
  /** The branch from which the project is deployed. */
  branch: string;
  /**
   * The latest commit of the branch being published that a pull request has already merged into the deployed branch.
   * Null if there is none.
   */
  mergedHead: string | null;
  remote: PinnedRemote;
  /** The name of the remote in messages to the user. */
  host: 'GitHub' | 'Vostrel Git';
  /** The environment for commands that access the remote. Without it, git uses the user's own credentials. */
  env?: NodeJS.ProcessEnv;
  /** Returns the author for a merge commit in case git's settings don't name one. */
  identity(): Promise<GitIdentity>;
  signal?: AbortSignal;
}

const NO_COMMIT = '';

/** Creates the commits that publishing needs, without changing any checked-out files. */
class CommitMerger {
  constructor(private readonly promotion: DeploymentMerge) {}

  ask = (...args: string[]) => runGit(args, this.promotion.root).catch(returnOnGitError(NO_COMMIT));

  contains = (commit: string, ancestor: string) =>
    hasGitCommandSucceeded(
      runGit(['merge-base', '--is-ancestor', ancestor, commit], this.promotion.root),
    );

  /** Returns a commit that merges `theirs` into `ours`, or null if they conflict. */
  async combine(
    ours: string,
    theirs: string,
    message: string,
    known: string | null = null,
  ): Promise<string | null> {
    if (!ours) return theirs;
    if (theirs && (await this.contains(theirs, ours))) return theirs;
    if (!theirs || theirs === known) return ours;
    if (await this.contains(ours, theirs)) return ours;

    const { root, identity } = this.promotion;
    const author = await findAuthorOptionsForCommit(root, { resolveIdentity: identity });
    const env = isolatedFromInheritedRepository();
    const repository = await getRepositoryForMerge(root, env);
    const merged = await mergeTrees(repository, {
      base: ours,
      head: theirs,
      lastSquashMergedCommit: known,
    });
    if ('conflicts' in merged) return null;
    const commit = ['commit-tree', merged.tree, '-p', ours, '-p', theirs, '-m', message];
    return runGit([...(author ?? []), ...commit], root, { env });
  }
}

/** Returns the branch's commit on the remote, or an empty string if the remote doesn't have the branch. */
async function readRemoteBranch({ root, remote, branch, env, signal }: DeploymentMerge) {
  const list = ['ls-remote', '--heads', '--', remote.url, `refs/heads/${branch}`];
  const output = await runGit(list, root, { env, signal });
  return output.split(/\s/)[0] ?? NO_COMMIT;
}

/**
 * Fetches the deployed branch into its remote-tracking branch, and returns its commit. Returns an empty string if the
 * remote doesn't have the branch yet.
 */
async function fetchBranch(promotion: DeploymentMerge): Promise<string> {
  const { root, remote, branch, host, env, signal } = promotion;
  const failed = (message: string) => () => {
    signal?.throwIfAborted();
    throw new WorktreePromotionError(
      'DEPLOYMENT_BRANCH_FETCH_FAILED',
      `${message} Check repository access and your connection, then retry.`,
    );
  };
  const remoteCommit = await readRemoteBranch(promotion).catch(
    failed(`Git could not inspect the remote ${branch} branch.`),
  );
  if (!remoteCommit) return NO_COMMIT;
  const target = `+refs/heads/${branch}:refs/remotes/${remote.name}/${branch}`;
  const fetch = ['fetch', '--quiet', '--no-tags', '--', remote.url, target];
  await runGit(fetch, root, { env, signal, timeoutMs: GIT_HOOK_TIMEOUT_MS }).catch(
    failed(`Git could not refresh ${host} ${branch}.`),
  );
  return runGit(['rev-parse', `refs/remotes/${remote.name}/${branch}`], root);
}

async function createDivergedError(
  { root, branch, host, remote }: DeploymentMerge,
  remoteCommit: string,
) {
  const reason =
    (await getRewrittenBranchMessage(root, branch, remote.name, remoteCommit)) ??
    `Local ${branch} and ${host} ${branch} have diverged. Reconcile them before publishing.`;
  return new WorktreePromotionError('DEPLOYMENT_BRANCH_DIVERGED', reason);
}

/**
 * Throws if the user's own main branch has commits that GitHub lacks, because publishing must not push them without
 * consent. Commits whose changes are already in the published branch don't count.
 */
async function assertNoUnpushedCommits(
  merging: CommitMerger,
  promotion: DeploymentMerge,
  localCommit: string,
): Promise<void> {
  if (!localCommit) return;
  const { root, branch, commit, remote } = promotion;
  const remoteRef = `refs/remotes/${remote.name}/${branch}`;
  const isPushed = await merging.contains(remoteRef, localCommit);
  if (isPushed) return;
  const includesRemoteBranch = await merging.contains(localCommit, remoteRef);
  // The local and the remote branch have diverged.
  if (!includesRemoteBranch) {
    throw await createDivergedError(promotion, await merging.ask('rev-parse', remoteRef));
  }

  const unpushedCommits = await readCommitLog(root, [localCommit, '--not', remoteRef, commit]);
  const commitsWithChanges = await excludePlainMerges(root, unpushedCommits);
  const ids = commitsWithChanges.map(({ id }) => id);
  const missingCommits = await findUnmergedCommits(root, ids, [commit]);
  if (missingCommits.length > 0) {
    throw new WorktreePromotionError(
      'DEPLOYMENT_BRANCH_AHEAD',
      `Local ${branch} has commits that are not on GitHub. Reconcile that branch before publishing.`,
    );
  }
}

/** Pushes the merge to the deployed branch, and updates the remote-tracking branch. */
async function push(promotion: DeploymentMerge, mergeCommit: string): Promise<void> {
  const { root, remote, branch, env, signal } = promotion;
  const flags = ['--quiet', '--no-follow-tags', '--recurse-submodules=no'];
  const args = ['push', ...flags, '--', remote.url, `${mergeCommit}:refs/heads/${branch}`];
  try {
    await runGit(args, root, { env, signal, timeoutMs: GIT_HOOK_TIMEOUT_MS });
  } catch (error) {
    // The push may have succeeded although its response was lost, so this checks the branch on the remote.
    const readCommit = readRemoteBranch({ ...promotion, signal: undefined });
    const remoteCommit = await readCommit.catch((readError) => {
      throw new GitBranchSyncError('verify', readError);
    });
    if (remoteCommit !== mergeCommit) throw new GitBranchSyncError('push', error);
  }
  await runGit(['update-ref', `refs/remotes/${remote.name}/${branch}`, mergeCommit], root);
}

/**
 * Merges a commit into the branch from which the project is deployed, and returns the branch's new commit. Creates the
 * merge without a checkout, so that neither a conflict nor an interruption can change any files.
 */
export async function mergeIntoDeployedBranch(deploymentMerge: DeploymentMerge): Promise<string> {
  const { branch, commit, mergedHead, host, signal } = deploymentMerge;
  const merging = new CommitMerger(deploymentMerge);
  const remoteCommit = await fetchBranch(deploymentMerge);
  const localCommit = await merging.ask('rev-parse', '--verify', '--quiet', `refs/heads/${branch}`);
  if (host === 'GitHub') {
    // Creating the branch on GitHub would push the whole local branch, which the user hasn't agreed to.
    if (!remoteCommit) throw createMissingBranchError('repository');
    await assertNoUnpushedCommits(merging, deploymentMerge, localCommit);
  }
  // Merges the local branch into the remote branch first. The published commit is then merged into the resulting
  // commit.
  const baseCommit = await merging.combine(remoteCommit, localCommit, `Merge ${branch} of ${host}`);
  if (baseCommit === null) throw await createDivergedError(deploymentMerge, remoteCommit);
  const mergeMessage = `Publish into ${branch}`;
  // The changes up to `mergedHead` were already merged through a pull request, so the merge must skip them.
  const mergeCommit = await merging.combine(baseCommit, commit, mergeMessage, mergedHead);
  if (mergeCommit === null) {
    throw new WorktreePromotionError(
      'WORKTREE_MERGE_CONFLICT',
      `The current worktree conflicts with ${branch}. The automatic merge was aborted and no deployment was started. Merge ${branch} into its branch, then publish again.`,
    );
  }
  signal?.throwIfAborted();
  if (mergeCommit !== remoteCommit) {
    await recordBranchToPull(deploymentMerge.root, branch);
    await push(deploymentMerge, mergeCommit);
  }
  return mergeCommit;
}

/** Fails if the deployed branch has changed on the remote since the merge. */
export async function assertDeployedBranchUnchanged(
  deploymentMerge: DeploymentMerge,
  mergeCommit: string,
): Promise<void> {
  const remoteCommit = await readRemoteBranch(deploymentMerge);
  if (remoteCommit !== mergeCommit) {
    throw new WorktreePromotionError(
      'GITHUB_SOURCE_CHANGED',
      `${deploymentMerge.host} ${deploymentMerge.branch} changed while preparing the deployment. Click Publish again.`,
    );
  }
}
