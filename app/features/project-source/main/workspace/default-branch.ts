import { join } from 'node:path';
import { getBranchName, isChatWorktree } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { isFolder } from '../../../../../base/node/is-folder';
import type { GitRunner } from '../publishing/legacy-hooks';
import { hasHadWorkOf } from './has-work-of';
import { readChatStartCommit } from './own-work/chat-records';
import { run, textOrNull } from './run';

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
  const known = githubAnswers.get(key);
  if (known && performance.now() < known.until) return known.branch;
  const options = ['--json', 'defaultBranchRef', '--jq', '.defaultBranchRef.name'];
  const request = run('gh', ['repo', 'view', ...options], folder, GITHUB_TIMEOUT_MS);
  const answer = textOrNull(request).catch(() => null);
  // Uses the previous result while GitHub can't be reached.
  const branch = answer.then(async (told) => told ?? (await known?.branch) ?? null);
  githubAnswers.set(key, { until: performance.now() + GITHUB_ANSWER_LIFETIME_MS, branch });
  return branch;
}

export async function detectDefaultBranch(folder: string): Promise<string | null> {
  const git = (...args: string[]) => textOrNull(run('git', args, folder));
  const list = ['for-each-ref', '--format=%(refname) %(symref)', ORIGIN_HEAD, ...DEFAULT_BRANCHES];
  const refs = ((await git(...list)) ?? '').split('\n').map((line) => line.split(' '));
  const headOfOrigin = refs.find(([ref]) => ref === ORIGIN_HEAD)?.[1];
  const [, ofOrigin] = /^refs\/remotes\/origin\/(.+)$/.exec(headOfOrigin ?? '') ?? [];
  if (ofOrigin) return ofOrigin;
  const [isBare, remotes] = await Promise.all([
    // If the folder contains a `.git` folder, it can't belong to a bare repository, so git needn't be asked.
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
export async function assertHasWork(
  root: string,
  { gone, last }: { gone: string; last: string },
  { branch, commit }: { branch: string; commit: string },
): Promise<void> {
  if (await hasHadWorkOf(root, { base: commit, head: last })) return;
  throw new Error(
    `The branch ${gone} is gone from origin, and ${branch} lacks its work. Restore it there, or begin a new chat.`,
  );
}

/**
 * Finds the replacement for a branch that no longer exists on origin, because it was renamed, or merged and deleted.
 * Returns origin's current default branch, or null if `deletedBranch` was never pushed or is still the default branch.
 * Throws if the default branch lacks the changes of `deletedBranch`.
 */
export async function findSuccessor(
  root: string,
  git: GitRunner,
  deletedBranch: string,
): Promise<string | null> {
  const tracked = `refs/remotes/origin/${deletedBranch}`;
  const format = '--format=%(refname) %(upstream)';
  const known = await git(['for-each-ref', format, `refs/heads/${deletedBranch}`, tracked]);
  if (known && !known.split(/\s/).includes(tracked)) return null;
  // If git has no record of the branch, uses the commit from which the chat has started.
  const startCommit = !known && isChatWorktree(root) ? await readChatStartCommit(root) : '';
  const last = known.split('\n').at(-1)?.split(' ')[0] || startCommit;
  if (!last) return null;
  const head = await git(['ls-remote', '--symref', 'origin', 'HEAD']);
  const [, currentDefault] = /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(head) ?? [];
  if (!currentDefault || currentDefault === deletedBranch) return null;
  const successor = `refs/remotes/origin/${currentDefault}`;
  await git(['fetch', '--no-tags', 'origin', `+refs/heads/${currentDefault}:${successor}`]);
  await assertHasWork(
    root,
    { gone: deletedBranch, last },
    { branch: currentDefault, commit: successor },
  );
  await git(['remote', 'set-head', 'origin', currentDefault]);
  return currentDefault;
}
