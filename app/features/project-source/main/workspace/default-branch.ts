import { join } from 'node:path';
import { getBranchName, isChatWorktree } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { isFolder } from '../../../../../base/node/is-folder';
import type { GitRunner } from '../publishing/legacy-hooks';
import { wasEverMergedIntoBase } from './merge-checks';
import { readChatStartCommit } from './own-work/chat-records';
import { getOutputOrNull, run } from './run-command';

const GITHUB_TIMEOUT_MS = 5000;
const GITHUB_ANSWER_LIFETIME_MS = 5 * 60_000;
const ORIGIN_HEAD = 'refs/remotes/origin/HEAD';
const DEFAULT_BRANCHES = ['main', 'master', 'develop', 'trunk'].flatMap((name) => [
  `refs/heads/${name}`,
  `refs/remotes/origin/${name}`,
]);

/**
 * The default branch that GitHub has reported for each checkout and its remotes. Null if GitHub couldn't be reached.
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
  // Keeps the previous result while GitHub can't be reached.
  const branch = answer.then(async (told) => told ?? (await cachedAnswer?.branch) ?? null);
  githubAnswers.set(key, { until: performance.now() + GITHUB_ANSWER_LIFETIME_MS, branch });
  return branch;
}

export async function detectDefaultBranch(folder: string): Promise<string | null> {
  const git = (...args: string[]) => getOutputOrNull(run('git', args, folder));
  const list = ['for-each-ref', '--format=%(refname) %(symref)', ORIGIN_HEAD, ...DEFAULT_BRANCHES];
  const refs = ((await git(...list)) ?? '').split('\n').map((line) => line.split(' '));
  const headOfOrigin = refs.find(([ref]) => ref === ORIGIN_HEAD)?.[1];
  const [, ofOrigin] = /^refs\/remotes\/origin\/(.+)$/.exec(headOfOrigin ?? '') ?? [];
  if (ofOrigin) return ofOrigin;
  const [isBare, remotes] = await Promise.all([
    // A folder that contains a `.git` folder can't belong to a bare repository. This avoids a git command.
    isFolder(join(folder, '.git')) ? null : git('config', '--bool', 'core.bare'),
    git('remote', '--verbose'),
  ]);
  // In a worktree of a bare repository, the default branch is the one that the bare repository's HEAD names.
  if (isBare === 'true') {
    const ofRepository = await git('symbolic-ref', '--quiet', 'main-worktree/HEAD');
    if (ofRepository) return getBranchName(ofRepository);
  }

  const isOnGitHub = remotes
    ?.split('\n')
    .some((line) => parseGitHubRepositoryFullName(line.split(/\s/)[1] ?? ''));
  const ofGitHub = remotes && isOnGitHub && (await askGitHub(folder, remotes));
  if (ofGitHub) return ofGitHub;

  const first = DEFAULT_BRANCHES.find((branch) => refs.some(([ref]) => ref === branch));
  return first?.replace(/^refs\/(?:heads|remotes\/origin)\//, '') ?? null;
}

/**
 * Throws if the changes of a deleted branch were never merged into `branch`. `gone` is the deleted branch's name, and
 * `last` its last commit.
 */
export async function assertDeletedBranchWasMerged(
  root: string,
  { gone, last }: { gone: string; last: string },
  { branch, commit }: { branch: string; commit: string },
): Promise<void> {
  if (await wasEverMergedIntoBase(root, { base: commit, head: last })) return;
  throw new Error(
    `The branch ${gone} was deleted on origin, but its changes are not in ${branch}. Restore it on origin, or start a new chat.`,
  );
}

/**
 * Finds the replacement for a branch that no longer exists on origin, because it was renamed, or merged and deleted.
 * Returns origin's current default branch, or null if `deletedBranch` was never pushed or is still the default branch.
 * Throws if the default branch lacks the changes of `deletedBranch`.
 */
export async function findReplacementForDeletedBranch(
  root: string,
  git: GitRunner,
  deletedBranch: string,
): Promise<string | null> {
  const tracked = `refs/remotes/origin/${deletedBranch}`;
  const format = '--format=%(refname) %(upstream)';
  const known = await git(['for-each-ref', format, `refs/heads/${deletedBranch}`, tracked]);
  if (known && !known.split(/\s/).includes(tracked)) return null;
  // If git has no record of the deleted branch, uses the commit with which the chat has started.
  const startCommit = !known && isChatWorktree(root) ? await readChatStartCommit(root) : '';
  const last = known.split('\n').at(-1)?.split(' ')[0] || startCommit;
  if (!last) return null;
  const head = await git(['ls-remote', '--symref', 'origin', 'HEAD']);
  const [, currentDefault] = /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(head) ?? [];
  if (!currentDefault || currentDefault === deletedBranch) return null;
  const successor = `refs/remotes/origin/${currentDefault}`;
  await git(['fetch', '--no-tags', 'origin', `+refs/heads/${currentDefault}:${successor}`]);
  await assertDeletedBranchWasMerged(
    root,
    { gone: deletedBranch, last },
    { branch: currentDefault, commit: successor },
  );
  await git(['remote', 'set-head', 'origin', currentDefault]);
  return currentDefault;
}
