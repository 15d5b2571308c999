import { getBranchName, returnOnGitError, splitAtNul } from '../../../../../../base/node/git';
import type { GitDiffText } from '../../../contract/diffs';
import { BASE_SETTINGS, parseBaseBranchSettings } from '../branch-base';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';
import type { GitReader } from './allowed-git';

/** The commits of a branch that its base doesn't have. */
interface CommittedGitRange {
  head: string;
  mergeBase: string;
  /** The full name of the base branch's ref. Missing if there is no base branch. */
  baseRef?: string;
}

/** Options that make git's diffs independent of the user's settings for colors and prefixes. */
export const PLAIN_DIFF = ['--no-color', '--no-ext-diff', '--src-prefix=a/', '--dst-prefix=b/'];

/**
 * Makes git include submodules that contain only new files. By default, `git status` shows them, but `git diff`
 * doesn't.
 */
export const WITH_SUBMODULES = ['-c', 'diff.ignoreSubmodules=none'];

const ORIGIN = 'refs/remotes/origin/';
const TRUNKS = ['main', 'master', 'develop', 'trunk'];

async function hasOnlyChatBranches(git: GitReader): Promise<boolean> {
  const refs = await git('for-each-ref', '--format=%(refname)', 'refs/heads', 'refs/remotes');
  const isOfChat = (ref: string) => ref.startsWith(`refs/heads/${WORKTREE_BRANCH_PREFIX}`);
  return refs.trim().split('\n').every(isOfChat);
}

const noBase = () => new Error('The branch comparison base is unavailable.');

/**
 * Lists the refs that may be the base of the checked-out branch, the most likely first. `hasFixedBase` is true if
 * the repository's settings allow no other base.
 */
async function listPossibleBases(
  readOrNothing: GitReader,
): Promise<{ refs: string[]; hasFixedBase: boolean }> {
  const refsOf = (name: string) => [ORIGIN + name, `refs/heads/${name}`];
  const settings = await readOrNothing('config', '--null', '--get-regexp', BASE_SETTINGS);
  const bases = parseBaseBranchSettings(settings);
  if (bases.ofRepository) return { refs: refsOf(bases.ofRepository), hasFixedBase: true };

  const refs = [`${ORIGIN}HEAD`, ...TRUNKS.flatMap(refsOf)];
  if (bases.hasBranchSettings) {
    const branch = getBranchName(await readOrNothing('symbolic-ref', 'HEAD'));
    const branchBase = bases.of(branch);
    if (branchBase) refs.unshift(...refsOf(branchBase));
  }
  return { refs, hasFixedBase: false };
}

/**
 * Finds the base of the checked-out branch, and the commit at which the branch diverged from that base. Returns null if
 * the branch has no commits yet. Throws if no base is found.
 */
export async function resolveCommittedGitRange(git: GitReader): Promise<CommittedGitRange | null> {
  const readOrNothing: GitReader = async (...args) => {
    const output = await git(...args).catch(returnOnGitError(''));
    return output.trim();
  };
  const [head, { refs, hasFixedBase }] = await Promise.all([
    readOrNothing('rev-parse', '--verify', '--quiet', 'HEAD^{commit}'),
    listPossibleBases(readOrNothing),
  ]);
  if (!head) return null;

  const list = ['for-each-ref', '--format=%(refname) %(objectname) %(symref)', ...refs];
  const lines = (await readOrNothing(...list)).split('\n');
  // Uses the first ref that exists, because `refs` begins with the most likely base.
  for (const ref of refs) {
    const line = lines.find((candidate) => candidate.startsWith(`${ref} `));
    if (!line) continue;
    // A symbolic ref such as `origin/HEAD` points to another ref, such as `origin/main`.
    const [, base = '', symbolicTarget] = line.split(' ');
    const mergeBase =
      base === head ? base : (await readOrNothing('merge-base', base, head)) || base;
    return { head, mergeBase, baseRef: symbolicTarget || ref };
  }
  if (hasFixedBase || !(await hasOnlyChatBranches(git))) throw noBase();
  // Without a branch to compare with, all files count as added.
  const emptyTree = await git('hash-object', '-t', 'tree', '--stdin');
  return { head, mergeBase: emptyTree.trim() };
}

export const countCommits = async (
  git: GitReader,
  { head, mergeBase, baseRef }: CommittedGitRange,
): Promise<number> =>
  Number(await git('rev-list', '--count', baseRef ? `${mergeBase}..${head}` : head));

/** Returns the git arguments for a diff from the merge base to the branch's latest commit. */
export const getCommittedDiffArguments = (
  { mergeBase, head }: CommittedGitRange,
  ...options: string[]
): string[] => ['diff', ...options, '--no-textconv', mergeBase, head, '--'];

export const changedFiles = async (
  git: GitReader,
  compared: readonly string[],
  paths: readonly string[] = [],
): Promise<string[]> => {
  const command = ['diff', '--name-only', '--no-renames', '-z', ...compared, '--', ...paths];
  return splitAtNul(await git('--literal-pathspecs', ...WITH_SUBMODULES, ...command));
};

/**
 * Returns arguments that make `git diff` skip the files that a collaborator must not see. Returns an empty list if none
 * of these files has changed.
 */
export async function getPathspecsWithoutHiddenFiles(
  git: GitReader,
  diffArguments: readonly string[],
  isHidden?: (path: string) => boolean,
): Promise<string[]> {
  if (!isHidden) return [];
  const files = await changedFiles(git, diffArguments);
  const hiddenFiles = files.filter((path) => isHidden(path));
  if (hiddenFiles.length === 0) return [];
  return [':(top)', ...hiddenFiles.map((path) => `:(top,exclude,literal)${path}`)];
}

export async function readCommittedGitDiff(
  git: GitReader,
  isHidden?: (path: string) => boolean,
): Promise<GitDiffText> {
  const range = await resolveCommittedGitRange(git);
  if (!range) return { diff: '', untrackedPaths: [], commitCount: 0 };
  const { baseRef, mergeBase, head } = range;
  const paths = await getPathspecsWithoutHiddenFiles(git, [mergeBase, head], isHidden);
  const diffArguments = getCommittedDiffArguments(range, '--minimal', ...PLAIN_DIFF);
  const [diff, commitCount] = await Promise.all([
    git(...diffArguments, ...paths),
    countCommits(git, range),
  ]);
  return { diff, untrackedPaths: [], commitCount, baseRef };
}
