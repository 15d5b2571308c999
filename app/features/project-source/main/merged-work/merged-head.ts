import { succeeds } from '../../../../../base/common/succeeds';
import { runGit } from '../../../../../base/node/git';
import type { PullRequestInfo } from '../../contract/pull-requests';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import type { PinnedRemote } from '../custody/pinned-remote';
import type { PullRequests } from '../workspace/observation/pull-requests';

/** The commit with which a pull request was merged; its host may be the only one that still has it. */
export async function headOfMerged(
  root: string,
  remote: PinnedRemote,
  { number, headSha }: Pick<PullRequestInfo, 'number' | 'headSha'>,
): Promise<string | null> {
  if (!headSha) return null;
  if (await succeeds(runGit(['cat-file', '-e', `${headSha}^{commit}`], root))) return headSha;
  const options = { place: 'pull', returnCommit: true } as const;
  return fetchPinnedGitBranch(root, remote, `${number}/head`, options);
}

/** The last commit of a branch that a pull request has brought into the trunk; null without one. */
export async function findMergedHead(
  root: string,
  remote: PinnedRemote,
  { branch, trunk }: { branch: string | null; trunk: string },
  pullRequests: Pick<PullRequests, 'findMerged'>,
): Promise<string | null> {
  if (!branch || branch === trunk) return null;
  const merged = await pullRequests.findMerged(root, { branch, baseBranch: trunk });
  return merged && headOfMerged(root, remote, merged);
}
