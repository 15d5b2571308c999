import { runGit } from '../../../../../../base/node/git';
import type { UnpushedBase } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestLookup } from '../../../contract/pull-requests';
import { readRemoteHead } from '../../publishing/remote-head';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';

/** The panel waits for it. */
const TIMEOUT_MS = 4000;

async function compareBase(checkout: string, base: string): Promise<UnpushedBase | null> {
  const git = (args: readonly string[]) => runGit(args, checkout, { timeoutMs: TIMEOUT_MS });
  const [own, there] = [`refs/heads/${base}`, `refs/remotes/origin/${base}`];
  const known = (await git(['for-each-ref', '--format=%(refname)', own, there])).split('\n');
  // Somebody else's, which was never checked out here.
  if (!known.includes(own)) return null;
  const isSeen = known.includes(there);
  // A clone of a single branch sees no other, wherever that has been pushed.
  const head = isSeen ? there : await readRemoteHead(git, 'origin', base);
  // What a chat's branch has brought there is still the user's own.
  const others = [`--exclude=origin/${WORKTREE_BRANCH_PREFIX}*`, '--remotes=origin'];
  const pushed = [...(isSeen ? [] : others), ...(head ? [head] : [])];
  const count = ['rev-list', '--count', '--ignore-missing', own, '--not', ...pushed];
  const commitCount = Number(await git(count));
  if (head) return commitCount > 0 ? { branch: base, commitCount } : null;
  return { branch: base, commitCount, isMissing: true };
}

/**
 * What the user has committed on the base of a chat's branch and not pushed, or that the host has no such
 * branch. A pull request would seem to bring the commits, and the project's folder could not follow the
 * merge. Vostrel Git gets it by itself.
 */
export async function findUnpushedBase(
  checkout: string,
  { branch, base_branch: base }: ConversationGitMetadata,
  lookup: PullRequestLookup | null,
): Promise<UnpushedBase | null> {
  if (!base || branch === base || lookup?.provider !== 'github') return null;
  // Whoever creates a pull request looks again.
  return compareBase(checkout, base).catch(() => null);
}
