import { runGit } from '../../../../../../base/node/git';
import type { UnpushedBase } from '../../../contract/git-actions';
import type { ConversationGitMetadata } from '../../../contract/git-context';
import type { PullRequestLookup } from '../../../contract/pull-requests';

/**
 * What the user has committed on the base of a chat's branch and not pushed. A pull request would seem to
 * bring it, and the project's folder could not follow the merge. Vostrel Git gets it by itself.
 */
export async function findUnpushedBase(
  checkout: string,
  { branch, base_branch: base }: ConversationGitMetadata,
  lookup: PullRequestLookup | null,
): Promise<UnpushedBase | null> {
  if (!base || branch === base || lookup?.provider !== 'github') return null;
  const range = [`refs/heads/${base}`, '--not', `refs/remotes/origin/${base}`];
  // It may never have been pushed, or never have been checked out here.
  const count = ['rev-list', '--count', '--ignore-missing', ...range];
  const commitCount = Number(await runGit(count, checkout).catch(() => 0));
  return commitCount > 0 ? { branch: base, commitCount } : null;
}
