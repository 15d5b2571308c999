import { join } from 'node:path';
import { branchNameOf, isChatWorktree } from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { isFolder } from '../../../../../base/node/is-folder';
import type { GitRunner } from '../publishing/legacy-hooks';
import { hasHadWorkOf } from './has-work-of';
import { readFirstCommit } from './own-work/chat-notes';
import { run, textOrNull } from './run';

const GITHUB_TIMEOUT_MS = 5000;
const TOLD_BY_GITHUB_MS = 5 * 60_000;
const ORIGIN_HEAD = 'refs/remotes/origin/HEAD';
const DEFAULT_BRANCHES = ['main', 'master', 'develop', 'trunk'].flatMap((name) => [
  `refs/heads/${name}`,
  `refs/remotes/origin/${name}`,
]);

/** What GitHub has said of a checkout's remotes, or that it has said nothing. */
const toldByGitHub = new Map<string, { until: number; branch: Promise<string | null> }>();

/** Each look at a checkout asks for it, and nobody should wait for the network each time, or for long. */
function askGitHub(folder: string, remotes: string): Promise<string | null> {
  const key = `${folder}\n${remotes}`;
  const known = toldByGitHub.get(key);
  if (known && performance.now() < known.until) return known.branch;
  const question = ['--json', 'defaultBranchRef', '--jq', '.defaultBranchRef.name'];
  const ask = run('gh', ['repo', 'view', ...question], folder, GITHUB_TIMEOUT_MS);
  const answer = textOrNull(ask).catch(() => null);
  // What it said before holds while it is out of reach.
  const branch = answer.then(async (told) => told ?? (await known?.branch) ?? null);
  toldByGitHub.set(key, { until: performance.now() + TOLD_BY_GITHUB_MS, branch });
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
    // A folder with a repository of its own can't be beside one.
    isFolder(join(folder, '.git')) ? null : git('config', '--bool', 'core.bare'),
    git('remote', '--verbose'),
  ]);
  // Beside a bare repository, which nobody checks out, that one's own branch is the default.
  if (isBare === 'true') {
    const ofRepository = await git('symbolic-ref', '--quiet', 'main-worktree/HEAD');
    if (ofRepository) return branchNameOf(ofRepository);
  }

  const isOnGitHub = remotes
    ?.split('\n')
    .some((line) => parseGitHubRepositoryFullName(line.split(/\s/)[1] ?? ''));
  const ofGitHub = remotes && isOnGitHub && (await askGitHub(folder, remotes));
  if (ofGitHub) return ofGitHub;

  const first = DEFAULT_BRANCHES.find((branch) => refs.some(([ref]) => ref === branch));
  return first?.replace(/^refs\/(?:heads|remotes\/origin)\//, '') ?? null;
}

/** Fails where the work of a branch that is gone has never come to the one in its place. */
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
 * The default branch that origin has now, for one that was there and is gone: it was renamed, which git does
 * not notice by itself, or merged and deleted. Null for a branch that has never been there; fails where its
 * work has not come along.
 */
export async function findSuccessor(
  root: string,
  git: GitRunner,
  gone: string,
): Promise<string | null> {
  const tracked = `refs/remotes/origin/${gone}`;
  const format = '--format=%(refname) %(upstream)';
  const known = await git(['for-each-ref', format, `refs/heads/${gone}`, tracked]);
  if (known && !known.split(/\s/).includes(tracked)) return null;
  // Nothing of it may be left, either here or there, but what a chat has begun with.
  const begun = !known && isChatWorktree(root) ? await readFirstCommit(root) : '';
  const last = known.split('\n').at(-1)?.split(' ')[0] || begun;
  if (!last) return null;
  const head = await git(['ls-remote', '--symref', 'origin', 'HEAD']);
  const [, now] = /^ref: refs\/heads\/(.+)\tHEAD$/m.exec(head) ?? [];
  if (!now || now === gone) return null;
  const successor = `refs/remotes/origin/${now}`;
  await git(['fetch', '--no-tags', 'origin', `+refs/heads/${now}:${successor}`]);
  await assertHasWork(root, { gone, last }, { branch: now, commit: successor });
  await git(['remote', 'set-head', 'origin', now]);
  return now;
}
