import { branchNameOf, returnOnGitError, splitAtNul } from '../../../../../../base/node/git';
import type { GitDiffText } from '../../../contract/diffs';
import { BASE_SETTINGS, readBranchBases } from '../branch-base';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';
import type { GitReader } from './allowed-git';

/** The commits that a branch has of its own. */
interface CommittedGitRange {
  head: string;
  mergeBase: string;
  /** The full name of what the branch is compared with; none where nothing came before it. */
  baseRef?: string;
}

/** Diffs read the same whatever the user has set for their own eyes. */
export const PLAIN_DIFF = ['--no-color', '--no-ext-diff', '--src-prefix=a/', '--dst-prefix=b/'];

/** Else git names a submodule in which only new files are in its status, but in no diff. */
export const WITH_SUBMODULES = ['-c', 'diff.ignoreSubmodules=none'];

const ORIGIN = 'refs/remotes/origin/';
const TRUNKS = ['main', 'master', 'develop', 'trunk'];

/** A chat can make the first commit of a repository, whose own branch has none yet. */
async function hasBranchesOfChatsAlone(git: GitReader): Promise<boolean> {
  const refs = await git('for-each-ref', '--format=%(refname)', 'refs/heads', 'refs/remotes');
  const isOfChat = (ref: string) => ref.startsWith(`refs/heads/${WORKTREE_BRANCH_PREFIX}`);
  return refs.trim().split('\n').every(isOfChat);
}

const noBase = () => new Error('The branch comparison base is unavailable.');

/** Null on a branch without a commit. */
export async function resolveCommittedGitRange(git: GitReader): Promise<CommittedGitRange | null> {
  const textOf = (...args: string[]) =>
    git(...args).then((text) => text.trim(), returnOnGitError(''));
  const [head, settings] = await Promise.all([
    textOf('rev-parse', '--verify', '--quiet', 'HEAD^{commit}'),
    textOf('config', '--null', '--get-regexp', BASE_SETTINGS),
  ]);
  if (!head) return null;

  const bases = readBranchBases(settings);
  const recorded = bases.ofRepository;
  const begun = bases.hasNotes && bases.of(branchNameOf(await textOf('symbolic-ref', 'HEAD')));
  const refsOf = (name: string) => [ORIGIN + name, `refs/heads/${name}`];
  const refs = recorded
    ? refsOf(recorded)
    : [...(begun ? refsOf(begun) : []), `${ORIGIN}HEAD`, ...TRUNKS.flatMap(refsOf)];
  const list = ['for-each-ref', '--format=%(refname) %(objectname) %(symref)', ...refs];
  const found = (await textOf(...list)).split('\n').map((line) => line.split(' '));
  for (const ref of refs) {
    const [, base, target] = found.find(([name]) => name === ref) ?? [];
    if (!base) continue;
    // A chat may have begun in a repository whose own first commit came later: they share none.
    const mergeBase = base === head ? base : (await textOf('merge-base', base, head)) || base;
    return { head, mergeBase, baseRef: target || ref };
  }
  if (recorded || !(await hasBranchesOfChatsAlone(git))) throw noBase();
  const nothing = (await git('hash-object', '-t', 'tree', '--stdin')).trim();
  return { head, mergeBase: nothing };
}

export const countCommits = async (
  git: GitReader,
  { head, mergeBase, baseRef }: CommittedGitRange,
): Promise<number> =>
  Number(await git('rev-list', '--count', baseRef ? `${mergeBase}..${head}` : head));

/** The arguments that compare the branch with where it began. */
export const committedDiff = (
  { mergeBase, head }: CommittedGitRange,
  ...options: string[]
): string[] => ['diff', ...options, '--no-textconv', mergeBase, head, '--'];

/** Which files differ, of all or of those under the paths. */
export const changedFiles = async (
  git: GitReader,
  compared: readonly string[],
  paths: readonly string[] = [],
): Promise<string[]> => {
  const listed = ['diff', '--name-only', '--no-renames', '-z', ...compared, '--', ...paths];
  return splitAtNul(await git('--literal-pathspecs', ...WITH_SUBMODULES, ...listed));
};

/** What a comparison is limited to, so that it says nothing of hidden files. */
export async function pathsToCompare(
  git: GitReader,
  compared: readonly string[],
  isHidden?: (path: string) => boolean,
): Promise<string[]> {
  if (!isHidden) return [];
  const hidden = (await changedFiles(git, compared)).filter((path) => isHidden(path));
  if (hidden.length === 0) return [];
  return [':(top)', ...hidden.map((path) => `:(top,exclude,literal)${path}`)];
}

export async function readCommittedGitDiff(
  git: GitReader,
  isHidden?: (path: string) => boolean,
): Promise<GitDiffText> {
  const range = await resolveCommittedGitRange(git);
  if (!range) return { diff: '', untrackedPaths: [], commitCount: 0 };
  const { baseRef, mergeBase, head } = range;
  const paths = await pathsToCompare(git, [mergeBase, head], isHidden);
  const whole = committedDiff(range, '--minimal', ...PLAIN_DIFF);
  const [diff, commitCount] = await Promise.all([
    git(...whole, ...paths),
    countCommits(git, range),
  ]);
  return { diff, untrackedPaths: [], commitCount, baseRef };
}
