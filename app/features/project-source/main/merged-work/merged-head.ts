import { succeeds } from '../../../../../base/common/succeeds';
import {
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  runGit,
} from '../../../../../base/node/git';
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

/**
 * Whether commits that the trunk lacks were ever in a pull request on GitHub: they may have been merged
 * under another name. Git alone can tell.
 */
export async function wasProposed(
  root: string,
  { name, url }: PinnedRemote,
  { commit, trunk }: { commit: string; trunk: string },
  env: NodeJS.ProcessEnv,
): Promise<boolean> {
  const limits = { timeoutMs: GIT_HOOK_TIMEOUT_MS, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const git = (...args: string[]) => runGit(args, root, { env, ...limits });
  const [ofTrunk, known] = [`refs/heads/${trunk}`, `refs/remotes/${name}/${trunk}`];
  const lines = (await git('ls-remote', '--', url, ofTrunk, 'refs/pull/*/head')).split('\n');
  if (!lines.some((line) => line.endsWith(`\t${ofTrunk}`))) return false;
  await git('fetch', '--quiet', '--no-tags', '--', url, `+${ofTrunk}:${known}`);
  const own = new Set((await git('rev-list', commit, '--not', known)).split('\n'));
  return lines.some((line) => own.has(line.split('\t')[0] ?? ''));
}
