import { join } from 'node:path';
import { getBranchName, isChatWorktree } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { isFolder } from '../../../../../base/node/is-folder';
import type { GitRunner } from '../publishing/legacy-hooks';
import { getRemoteTrackingRefs } from '../publishing/remote-branches';
import { findUserBranch } from './branch-base';
import type { GitHost } from './git-host';
import { wasHeadEverMergedIntoBase } from './merge-checks';
import { getOutputOrNull, run } from './run-command';

const GITHUB_TIMEOUT_MS = 5000;
const GITHUB_ANSWER_LIFETIME_MS = 5 * 60_000;
const ORIGIN_HEAD = 'refs/remotes/origin/HEAD';
const DEFAULT_BRANCHES = ['main', 'master', 'develop', 'trunk'].flatMap((name) => [
  `refs/heads/${name}`,
  `refs/remotes/origin/${name}`,
]);

/**
 * Caches the default branch that GitHub reports, by checkout folder and remotes. The branch is null if GitHub couldn't
 * be reached.
 */
const githubAnswers = new Map<string, { until: number; branch: Promise<string | null> }>();

/** Returns the default branch on GitHub. Caches it, because this is called each time a checkout is read. */
function askGitHub(folder: string, remotes: string): Promise<string | null> {
  const key = `${folder}\n${remotes}`;
  const cachedAnswer = githubAnswers.get(key);
  if (cachedAnswer && performance.now() < cachedAnswer.until) return cachedAnswer.branch;
  const options = ['--json', 'defaultBranchRef', '--jq', '.defaultBranchRef.name'];
  const request = run('gh', ['repo', 'view', ...options], folder, GITHUB_TIMEOUT_MS);
  const answer = getOutputOrNull(request).catch(() => null);
  const branch = answer.then(
    async (reportedBranch) => reportedBranch ?? (await cachedAnswer?.branch) ?? null,
  );
  githubAnswers.set(key, { until: performance.now() + GITHUB_ANSWER_LIFETIME_MS, branch });
  return branch;
}

/**
 * Returns the branch that a bare repository's HEAD names. This is the default branch for its worktrees. Returns null
 * for any other repository.
 */
async function findDefaultOfBareRepository(folder: string): Promise<string | null> {
  // A folder that contains a `.git` folder can't belong to a bare repository, so no git command is needed.
  if (isFolder(join(folder, '.git'))) return null;
  const git = (...args: string[]) => getOutputOrNull(run('git', args, folder));
  const isBare = await git('config', '--bool', 'core.bare');
  if (isBare !== 'true') return null;
  const ref = await git('symbolic-ref', '--quiet', 'main-worktree/HEAD');
  return ref && getBranchName(ref);
}

/** Returns the default branch on GitHub, or null if no remote points to GitHub. */
async function findDefaultOnGitHub(folder: string, remotes: string): Promise<string | null> {
  const addresses = remotes.split('\n').map((line) => line.split(/\s/)[1] ?? '');
  const isOnGitHub = addresses.some((address) => parseGitHubRepositoryFullName(address));
  return isOnGitHub ? askGitHub(folder, remotes) : null;
}

/**
 * Returns the repository's default branch: the one of the remote, or otherwise a branch with a common name, such as
 * “main”.
 */
export async function detectDefaultBranch(folder: string): Promise<string | null> {
  const git = (...args: string[]) => getOutputOrNull(run('git', args, folder));
  const list = ['for-each-ref', '--format=%(refname) %(symref)', ORIGIN_HEAD, ...DEFAULT_BRANCHES];
  const refList = (await git(...list)) ?? '';
  /** Maps each existing ref to the ref that it points to, or to an empty string if it isn't a symbolic ref. */
  const refs = new Map(
    refList.split('\n').map((line): [string, string] => {
      const [name = '', target = ''] = line.split(' ');
      return [name, target];
    }),
  );
  const originDefault = /^refs\/remotes\/origin\/(.+)$/.exec(refs.get(ORIGIN_HEAD) ?? '')?.[1];
  if (originDefault) return originDefault;

  const [bareDefault, remotes] = await Promise.all([
    findDefaultOfBareRepository(folder),
    git('remote', '--verbose'),
  ]);
  if (bareDefault) return bareDefault;
  const githubDefault = remotes && (await findDefaultOnGitHub(folder, remotes));
  if (githubDefault) return githubDefault;

  const commonRef = DEFAULT_BRANCHES.find((ref) => refs.has(ref));
  return commonRef?.replace(/^refs\/(?:heads|remotes\/origin)\//, '') ?? null;
}

/**
 * Returns the remote-tracking refs of the branches that a chat's work belongs to: its own branch, the one that it began
 * from, and the main branch.
 */
export async function findHostRefsOfChat(host: GitHost, branch: string | null): Promise<string[]> {
  const main = host.bases.ofRepository ?? (await detectDefaultBranch(host.checkout));
  const base = findUserBranch(host.bases, host.checkout, branch ?? '');
  return getRemoteTrackingRefs(host, [branch, base, main]);
}

export async function assertDeletedBranchWasMerged(
  root: string,
  { deletedBranch, lastCommit }: { deletedBranch: string; lastCommit: string },
  { branch, commit }: { branch: string; commit: string },
): Promise<void> {
  if (await wasHeadEverMergedIntoBase(root, { base: commit, head: lastCommit })) return;
  throw new Error(
    `The branch ${deletedBranch} was deleted on origin, but its changes are not in ${branch}. Restore ${deletedBranch} on origin, or start a new chat.`,
  );
}

/**
 * Returns the last known commit of a branch that was deleted on origin, as a ref. Returns an empty string if the branch
 * was never pushed, and null if a chat began from the branch, but git no longer knows it.
 */
async function findLastCommitOfDeletedBranch(
  root: string,
  git: GitRunner,
  deletedBranch: string,
): Promise<string | null> {
  const trackingRef = `refs/remotes/origin/${deletedBranch}`;
  const format = '--format=%(refname) %(upstream)';
  const refs = await git(['for-each-ref', format, `refs/heads/${deletedBranch}`, trackingRef]);
  if (!refs) return isChatWorktree(root) ? null : '';
  // The tracking ref is listed if it exists or is still set as the upstream. Either means that the branch has been
  // pushed.
  const wasPushed = refs.split(/\s/).includes(trackingRef);
  if (!wasPushed) return '';
  // The remote-tracking branch comes last, because git lists it after the local branch.
  const [lastRef = ''] = refs.split('\n').at(-1)?.split(' ') ?? [];
  return lastRef;
}

/**
 * Fetches origin's current default branch, and returns its name. Returns null if there is none, or if it is
 * `missingBranch`.
 */
export async function fetchOtherDefaultBranch(
  git: GitRunner,
  missingBranch: string,
): Promise<string | null> {
  const remoteHead = await git(['ls-remote', '--symref', 'origin', 'HEAD']);
  const currentDefault = /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(remoteHead)?.[1];
  if (!currentDefault || currentDefault === missingBranch) return null;
  const refspec = `+refs/heads/${currentDefault}:refs/remotes/origin/${currentDefault}`;
  await git(['fetch', '--no-tags', 'origin', refspec]);
  await git(['remote', 'set-head', 'origin', currentDefault]);
  return currentDefault;
}

/**
 * Returns origin's default branch, as the replacement for a branch that was deleted or renamed. Returns null if
 * `deletedBranch` was never pushed, or if it is still the default branch. Throws if the default branch lacks the changes
 * of `deletedBranch`. `isMerged` is false if git no longer knows these changes.
 */
export async function findReplacementForDeletedBranch(
  root: string,
  git: GitRunner,
  deletedBranch: string,
): Promise<{ branch: string; isMerged: boolean } | null> {
  const lastCommit = await findLastCommitOfDeletedBranch(root, git, deletedBranch);
  if (lastCommit === '') return null;
  const branch = await fetchOtherDefaultBranch(git, deletedBranch);
  if (!branch) return null;
  if (lastCommit !== null) {
    await assertDeletedBranchWasMerged(
      root,
      { deletedBranch, lastCommit },
      { branch, commit: `refs/remotes/origin/${branch}` },
    );
  }
  return { branch, isMerged: lastCommit !== null };
}
