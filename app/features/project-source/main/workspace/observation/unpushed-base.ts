import { runGit } from '../../../../../../base/node/git';
import type { UnpushedBase } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestLookup } from '../../../contract/pull-requests';
import { readRemoteHead } from '../../publishing/remote-head';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';

/** A short time limit, because the panel waits for the result. */
const TIMEOUT_MS = 4000;

/** Counts the commits of the local base branch that the remote lacks. Returns null if there are none. */
async function compareBase(checkout: string, base: string): Promise<UnpushedBase | null> {
  const git = (args: readonly string[]) => runGit(args, checkout, { timeoutMs: TIMEOUT_MS });
  const localRef = `refs/heads/${base}`;
  const trackingRef = `refs/remotes/origin/${base}`;
  const refList = await git(['for-each-ref', '--format=%(refname)', localRef, trackingRef]);
  const existingRefs = refList.split('\n');
  // If there is no local base branch, the user can't have made commits on it.
  if (!existingRefs.includes(localRef)) return null;

  const countUnpushed = async (...pushed: string[]): Promise<number> => {
    const count = ['rev-list', '--count', '--ignore-missing', localRef, '--not', ...pushed];
    return Number(await git(count));
  };
  if (existingRefs.includes(trackingRef)) {
    const commitCount = await countUnpushed(trackingRef);
    return commitCount > 0 ? { branch: base, commitCount } : null;
  }

  // Asks the git host for the base branch's commit, because a clone of a single branch has no remote-tracking branch
  // for it.
  const remoteCommit = await readRemoteHead(git, 'origin', base);
  // Commits that exist only on the branches of chats don't count as pushed.
  const otherBranches = [`--exclude=origin/${WORKTREE_BRANCH_PREFIX}*`, '--remotes=origin'];
  if (!remoteCommit) {
    const commitCount = await countUnpushed(...otherBranches);
    return { branch: base, commitCount, isMissing: true };
  }
  const commitCount = await countUnpushed(...otherBranches, remoteCommit);
  return commitCount > 0 ? { branch: base, commitCount } : null;
}

/**
 * Counts the user's unpushed commits on the base branch, because a pull request of the chat would include them. Returns
 * null on Vostrel Git, where such commits are pushed automatically.
 */
export async function findUnpushedBaseCommits(
  checkout: string,
  { branch, base_branch: base }: ConversationGitMetadata,
  lookup: PullRequestLookup | null,
): Promise<UnpushedBase | null> {
  if (!base || branch === base || lookup?.provider !== 'github') return null;
  return compareBase(checkout, base).catch(() => null);
}
