import { succeeds } from '../../../../../base/common/succeeds';
import {
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  runGit,
} from '../../../../../base/node/git';
import type { PullRequestInfo } from '../../contract/pull-requests';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import type { PinnedRemote } from '../custody/pinned-remote';
import type { PullRequestService } from '../workspace/observation/pull-requests';

/** Returns the last commit of a merged pull request. Fetches the commit if this repository doesn't have it. */
export async function fetchMergedPullRequestHead(
  root: string,
  remote: PinnedRemote,
  { number, headSha }: Pick<PullRequestInfo, 'number' | 'headSha'>,
): Promise<string | null> {
  if (!headSha) return null;
  if (await succeeds(runGit(['cat-file', '-e', `${headSha}^{commit}`], root))) return headSha;
  const options = { place: 'pull', returnCommit: true } as const;
  return fetchPinnedGitBranch(root, remote, `${number}/head`, options);
}

/**
 * Finds the newest pull request that merged this branch into the main branch, and returns the last commit of that pull
 * request. Returns null if there is no such pull request.
 */
export async function findLastCommitMergedIntoTrunk(
  root: string,
  remote: PinnedRemote,
  { branch, trunk }: { branch: string | null; trunk: string },
  pullRequests: Pick<PullRequestService, 'findMerged'>,
): Promise<string | null> {
  if (!branch || branch === trunk) return null;
  const merged = await pullRequests.findMerged(root, { branch, baseBranch: trunk });
  return merged && fetchMergedPullRequestHead(root, remote, merged);
}

/**
 * Returns whether a pull request on GitHub ends at `commit` or at one of its unmerged ancestors. Uses git instead of
 * GitHub's API, because the user may not be signed in to the API.
 */
export async function hasPullRequestForUnmergedCommits(
  root: string,
  { name, url }: PinnedRemote,
  { commit, trunk }: { commit: string; trunk: string },
  env: NodeJS.ProcessEnv,
): Promise<boolean> {
  const limits = { timeoutMs: GIT_HOOK_TIMEOUT_MS, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const git = (...args: string[]) => runGit(args, root, { env, ...limits });
  const mainRef = `refs/heads/${trunk}`;
  const remoteTrackingRef = `refs/remotes/${name}/${trunk}`;

  // Each line consists of a commit and a ref, separated by a tab.
  const remoteRefs = (await git('ls-remote', '--', url, mainRef, 'refs/pull/*/head')).split('\n');
  const hasMainBranch = remoteRefs.some((line) => line.endsWith(`\t${mainRef}`));
  if (!hasMainBranch) return false;

  await git('fetch', '--quiet', '--no-tags', '--', url, `+${mainRef}:${remoteTrackingRef}`);
  const unmergedCommits = await git('rev-list', commit, '--not', remoteTrackingRef);
  const unmerged = new Set(unmergedCommits.split('\n'));
  return remoteRefs.some((line) => unmerged.has(line.split('\t')[0] ?? ''));
}
