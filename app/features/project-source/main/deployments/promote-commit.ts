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
import { noteDueUpdate } from '../merged-work/due-updates';
import type { GitIdentity } from '../publishing/commit';
import { GitBranchSyncError } from '../publishing/push';
import { explainRewrite } from '../publishing/replaced-commit';
import { findCommitsMissingFrom } from '../workspace/own-work/changed-lines';

export class WorktreePromotionError extends Error {
  override readonly name = 'WorktreePromotionError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

export interface Promotion {
  /** Any checkout of the project's repository. */
  root: string;
  commit: string;
  /** The branch from which the project is deployed. */
  branch: string;
  /** The last commit of the published branch that a pull request has already merged into the deployed branch. */
  mergedHead: string | null;
  remote: PinnedRemote;
  /** The name of the remote in messages to the user. */
  host: 'GitHub' | 'Vostrel Git';
  /** The environment for commands that access the remote. Without it, git uses the user's own credentials. */
  env?: NodeJS.ProcessEnv;
  /** Returns the author for a merge commit. */
  identity(): Promise<GitIdentity>;
  signal?: AbortSignal;
}

const NO_COMMIT = '';

/** Creates the commits that publishing needs, without changing any checked-out files. */
class Merging {
  constructor(private readonly promotion: Promotion) {}

  ask = (...args: string[]) => runGit(args, this.promotion.root).catch(returnOnGitError(NO_COMMIT));

  contains = (commit: string, other: string) =>
    hasGitCommandSucceeded(
      runGit(['merge-base', '--is-ancestor', other, commit], this.promotion.root),
    );

  /** Returns a commit that merges `theirs` into `ours`, or null if they conflict. */
  async combine(
    ours: string,
    theirs: string,
    message: string,
    known: string | null = null,
  ): Promise<string | null> {
    if (!ours || (theirs && (await this.contains(theirs, ours)))) return theirs;
    if (!theirs || theirs === known || (await this.contains(ours, theirs))) return ours;
    const { root, identity } = this.promotion;
    const { name, email } = await identity();
    const env = {
      ...isolatedFromInheritedRepository(),
      GIT_AUTHOR_NAME: name,
      GIT_AUTHOR_EMAIL: email,
      GIT_COMMITTER_NAME: name,
      GIT_COMMITTER_EMAIL: email,
    };
    const commits = { base: ours, head: theirs, known };
    const merged = await mergeTrees(await getRepositoryForMerge(root, env), commits);
    if ('conflicts' in merged) return null;
    const parents = ['-p', ours, '-p', theirs];
    return runGit(['commit-tree', merged.tree, ...parents, '-m', message], root, { env });
  }
}

const readRemoteBranch = async ({ root, remote, branch, env, signal }: Promotion) => {
  const list = ['ls-remote', '--heads', '--', remote.url, `refs/heads/${branch}`];
  return (await runGit(list, root, { env, signal })).split(/\s/)[0] ?? NO_COMMIT;
};

async function fetchBranch(promotion: Promotion): Promise<string> {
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
  { root, branch, host, remote }: Promotion,
  remoteCommit: string,
) {
  const reason =
    (await explainRewrite(root, branch, remote.name, remoteCommit)) ??
    `Local ${branch} and ${host} ${branch} have diverged. Reconcile them before publishing.`;
  return new WorktreePromotionError('DEPLOYMENT_BRANCH_DIVERGED', reason);
}

/**
 * Fails if the user's own main branch has commits that GitHub lacks: publishing must not push them without asking him.
 * Ignores commits that the published branch contains as well, even with other IDs.
 */
async function assertNoUnpushedCommits(merging: Merging, promotion: Promotion, own: string) {
  const { root, branch, commit, remote } = promotion;
  const remoteRef = `refs/remotes/${remote.name}/${branch}`;
  if (!own || (await merging.contains(remoteRef, own))) return;
  if (!(await merging.contains(own, remoteRef))) {
    throw await createDivergedError(promotion, await merging.ask('rev-parse', remoteRef));
  }
  const list = await merging.ask('rev-list', '--no-merges', own, '--not', remoteRef, commit);
  const ids = list.split('\n').filter(Boolean);
  if ((await findCommitsMissingFrom(root, ids, [commit])).length > 0) {
    throw new WorktreePromotionError(
      'DEPLOYMENT_BRANCH_AHEAD',
      `Local ${branch} has commits that are not on GitHub. Reconcile that branch before publishing.`,
    );
  }
}

async function push(promotion: Promotion, merged: string): Promise<void> {
  const { root, remote, branch, env, signal } = promotion;
  const flags = ['--quiet', '--no-follow-tags', '--recurse-submodules=no'];
  const args = ['push', ...flags, '--', remote.url, `${merged}:refs/heads/${branch}`];
  await runGit(args, root, { env, signal, timeoutMs: GIT_HOOK_TIMEOUT_MS }).catch(async (error) => {
    // The push may have succeeded although the response was lost.
    const remoteCommit = await readRemoteBranch({ ...promotion, signal: undefined }).catch(
      (failure) => {
        throw new GitBranchSyncError('verify', failure);
      },
    );
    if (remoteCommit !== merged) throw new GitBranchSyncError('push', error);
  });
  await runGit(['update-ref', `refs/remotes/${remote.name}/${branch}`, merged], root);
}

/**
 * Merges a commit into the branch from which the project is deployed, and returns the branch's new commit. Creates the
 * merge without a checkout, so that neither a conflict nor an interruption can change any files.
 */
export async function promoteCommit(promotion: Promotion): Promise<string> {
  const { branch, commit, mergedHead, host, signal } = promotion;
  const merging = new Merging(promotion);
  const remoteCommit = await fetchBranch(promotion);
  const localCommit = await merging.ask('rev-parse', '--verify', '--quiet', `refs/heads/${branch}`);
  if (host === 'GitHub' && remoteCommit)
    await assertNoUnpushedCommits(merging, promotion, localCommit);
  const trunk = await merging.combine(remoteCommit, localCommit, `Merge ${branch} of ${host}`);
  if (trunk === null) {
    throw await createDivergedError(promotion, remoteCommit);
  }
  const merged = await merging.combine(trunk, commit, `Publish into ${branch}`, mergedHead);
  if (merged === null) {
    throw new WorktreePromotionError(
      'WORKTREE_MERGE_CONFLICT',
      `The current worktree conflicts with ${branch}. The automatic merge was aborted and no deployment was started. Merge ${branch} into its branch, then publish again.`,
    );
  }
  signal?.throwIfAborted();
  if (merged !== remoteCommit) {
    await noteDueUpdate(promotion.root, branch);
    await push(promotion, merged);
  }
  return merged;
}

/** Fails if the deployed branch has changed on the remote since the merge. */
export async function assertPromoted(promotion: Promotion, mergeCommit: string): Promise<void> {
  if ((await readRemoteBranch(promotion)) === mergeCommit) return;
  throw new WorktreePromotionError(
    'GITHUB_SOURCE_CHANGED',
    `${promotion.host} ${promotion.branch} changed while preparing the deployment. Click Publish again.`,
  );
}
