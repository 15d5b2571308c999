import { runGit } from '../../../../../../base/node/git';
import type { UnpushedBase } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestLookup } from '../../../contract/pull-requests';
import { readRemoteHead } from '../../publishing/remote-head';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';

/** Limits how long the panel waits. */
const TIMEOUT_MS = 4000;

async function compareBase(checkout: string, base: string): Promise<UnpushedBase | null> {
  const git = (args: readonly string[]) => runGit(args, checkout, { timeoutMs: TIMEOUT_MS });
  const [localRef, remoteRef] = [`refs/heads/${base}`, `refs/remotes/origin/${base}`];
  const known = (await git(['for-each-ref', '--format=%(refname)', localRef, remoteRef])).split(
    '\n',
  );
  // The base was never checked out here, so it has no commits of the user.
  if (!known.includes(localRef)) return null;
  const hasRemoteRef = known.includes(remoteRef);
  // A clone of a single branch has no refs of other branches, even if they exist on the host.
  const head = hasRemoteRef ? remoteRef : await readRemoteHead(git, 'origin', base);
  // Commits that only a chat's branch has brought to the host still count as unpushed.
  const others = [`--exclude=origin/${WORKTREE_BRANCH_PREFIX}*`, '--remotes=origin'];
  const pushed = [...(hasRemoteRef ? [] : others), ...(head ? [head] : [])];
  const count = ['rev-list', '--count', '--ignore-missing', localRef, '--not', ...pushed];
  const commitCount = Number(await git(count));
  if (head) return commitCount > 0 ? { branch: base, commitCount } : null;
  return { branch: base, commitCount, isMissing: true };
}

/**
 * Returns how many commits on the base of a chat's branch the user hasn't pushed, or that the base is missing on the
 * host. A pull request would seem to contain these commits, and the project folder couldn't be updated after the merge.
 * Returns null for Vostrel Git, where the base is pushed automatically.
 */
export async function findUnpushedBase(
  checkout: string,
  { branch, base_branch: base }: ConversationGitMetadata,
  lookup: PullRequestLookup | null,
): Promise<UnpushedBase | null> {
  if (!base || branch === base || lookup?.provider !== 'github') return null;
  // A failure here does no harm: creating a pull request checks the base again.
  return compareBase(checkout, base).catch(() => null);
}
