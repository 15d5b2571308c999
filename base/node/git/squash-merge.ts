import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { resolvedGitPath } from './git-environment';
import { GitUnanswered } from './git-failures';
import { splitAtNul } from './parse-git-output';
import { type CommandResult, runCommand } from './run-command';
import { runGit } from './run-git';

export interface RepositoryForMerge {
  gitPath: string;
  /** The git folder of a repository, which may be a bare one. */
  gitFolder: string;
  /** The complete environment for git. It names the author of the commit. */
  env: NodeJS.ProcessEnv;
}

export const getRepositoryForMerge = async (
  checkout: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<RepositoryForMerge> => ({
  gitPath: resolvedGitPath,
  gitFolder: resolve(checkout, await runGit(['rev-parse', '--git-common-dir'], checkout)),
  env,
});

export interface MergedCommits {
  /** The commit on which the squash merge is created, and which becomes its only parent. */
  base: string;
  /** The commit whose changes are merged into the base. */
  head: string;
  /**
   * The last commit of `head` that an earlier squash merge already brought into `base`. Commits up to this one aren't
   * merged again, because `base` may have reverted them on purpose.
   */
  lastSquashMergedCommit?: string | null;
}

type SquashResult = { commit: string } | { conflicts: string[] };

const MERGE_TIMEOUT_MS = 60_000;
/** The exit code of git if it doesn't know an option. */
const USAGE_ERROR = 129;

function getOutputOrThrow({ code, stdout, stderr }: CommandResult): string {
  if (code !== 0) throw new Error(stderr.trim() || 'Git could not merge.');
  return stdout.trim();
}

type MergedTree = { tree: string } | { conflicts: string[] };

/** Merges in a temporary worktree, for versions of git that can't merge without one. */
async function mergeInWorktree(
  { gitPath, gitFolder, env }: RepositoryForMerge,
  { base, head }: MergedCommits,
): Promise<MergedTree> {
  const folder = await mkdtemp(join(tmpdir(), 'merge-'));
  const files = join(folder, 'files');
  const options = { env, timeoutMs: MERGE_TIMEOUT_MS };
  const runInWorktree = (...args: string[]) => runCommand(gitPath, args, files, options);
  // Overrides the user's setting `merge.ff`, because git can't combine some of its values with `--squash`.
  const flags = ['--squash', '--ff', '--allow-unrelated-histories'];
  try {
    const addWorktree = ['worktree', 'add', '--quiet', '--detach', files, base];
    getOutputOrThrow(
      await runCommand(gitPath, [`--git-dir=${gitFolder}`, ...addWorktree], folder, options),
    );
    const merge = await runInWorktree('merge', ...flags, head);
    const listConflicts = ['diff', '--name-only', '--diff-filter=U', '-z'];
    const conflicts = getOutputOrThrow(await runInWorktree(...listConflicts));
    if (conflicts) return { conflicts: splitAtNul(conflicts) };
    // Throws an error if the merge has failed for a reason other than conflicts.
    getOutputOrThrow(merge);
    return { tree: getOutputOrThrow(await runInWorktree('write-tree')) };
  } finally {
    await rm(folder, { recursive: true, force: true });
    await runCommand(gitPath, [`--git-dir=${gitFolder}`, 'worktree', 'prune'], tmpdir(), options);
  }
}

/** Options that name Vostrel as the author, for commits that belong to no branch. */
export const VOSTREL_AUTHOR_OPTIONS = [
  '-c',
  'user.name=Vostrel',
  '-c',
  'user.email=vostrel@localhost',
];

const runGitIn = (
  { gitPath, gitFolder, env }: RepositoryForMerge,
  args: string[],
  stdin?: string,
): Promise<CommandResult> =>
  runCommand(gitPath, [`--git-dir=${gitFolder}`, ...args], gitFolder, {
    env,
    stdin,
    timeoutMs: MERGE_TIMEOUT_MS,
  });

/** Returns whether the branches were last combined by a squash merge, and not by a normal merge. */
export async function wasLatestMergeSquashed(
  repository: RepositoryForMerge,
  { base, head, lastSquashMergedCommit }: MergedCommits,
): Promise<boolean> {
  if (!lastSquashMergedCommit) return false;
  const mergeBase = await runGitIn(repository, ['merge-base', '--all', base, head]);
  // Git fails without a message if the branches have unrelated histories, and thus no common commit.
  const hasNoCommonCommit = mergeBase.code === 1 && !mergeBase.stderr;
  const commonCommits = hasNoCommonCommit
    ? []
    : getOutputOrThrow(mergeBase).split('\n').filter(Boolean);
  const findNewerCommonCommit = [
    'rev-list',
    '--max-count=1',
    ...commonCommits,
    '--not',
    lastSquashMergedCommit,
  ];
  const newerCommonCommit = getOutputOrThrow(await runGitIn(repository, findNewerCommonCommit));
  return newerCommonCommit === '';
}

/**
 * Creates a commit to use instead of `base` in a merge. Its parents are `base` and the commit that was last
 * squash-merged into `base`. This tells git that `base` already contains the squash-merged changes, so git doesn't
 * apply them again.
 */
async function createBaseWithSquashMergedCommits(
  repository: RepositoryForMerge,
  merge: MergedCommits,
): Promise<string> {
  const { base, lastSquashMergedCommit } = merge;
  if (!lastSquashMergedCommit || !(await wasLatestMergeSquashed(repository, merge))) return base;
  const parents = ['-p', base, '-p', lastSquashMergedCommit];
  const commit = ['commit-tree', `${base}^{tree}`, ...parents, '-m', 'Known work'];
  return getOutputOrThrow(await runGitIn(repository, [...VOSTREL_AUTHOR_OPTIONS, ...commit]));
}

const MERGE_ATTRIBUTES = /\b(?:merge|binary)\b/;

/**
 * Runs a merge with the project's `.gitattributes`, which can specify how to merge certain files. Git itself reads that
 * file only in a worktree.
 */
async function withAttributesOf<Result>(
  repository: RepositoryForMerge,
  commit: string,
  merge: (settings: string[]) => Promise<Result>,
): Promise<Result> {
  const read = ['cat-file', 'blob', `${commit}:.gitattributes`];
  const { code, stdout, spawnError } = await runGitIn(repository, read);
  if (spawnError) throw new GitUnanswered('Git could not merge.');
  if (code !== 0 || !MERGE_ATTRIBUTES.test(stdout)) return merge([]);
  const folder = await mkdtemp(join(tmpdir(), 'merge-'));
  try {
    const file = join(folder, 'attributes');
    await writeFile(file, stdout);
    return await merge(['-c', `core.attributesFile=${file}`]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Merges two commits, and returns the resulting tree or the conflicting files. Checks out nothing, and moves no branch.
 */
export async function mergeTrees(
  repository: RepositoryForMerge,
  merge: MergedCommits,
): Promise<MergedTree> {
  const commitsToMerge = {
    base: await createBaseWithSquashMergedCommits(repository, merge),
    head: merge.head,
  };
  const flags = ['--allow-unrelated-histories', '--name-only', '--no-messages', '-z'];
  const commits = [commitsToMerge.base, commitsToMerge.head];
  const merged = await withAttributesOf(repository, merge.base, (settings) =>
    runGitIn(repository, [...settings, 'merge-tree', '--write-tree', ...flags, ...commits]),
  );
  // Older versions of git don't know the option `--write-tree`, and can only merge in a worktree.
  if (merged.code === USAGE_ERROR) return mergeInWorktree(repository, commitsToMerge);
  const [tree = '', ...conflicts] = splitAtNul(merged.stdout);
  if (merged.code === 1 && tree) return { conflicts };
  getOutputOrThrow(merged);
  return { tree };
}

/**
 * Creates one commit on top of the base with all changes of the head. Moves no branch: a caller that moves a branch to
 * the new commit should let git check that the branch is still at the base.
 */
export async function squashMerge(
  repository: RepositoryForMerge,
  merge: MergedCommits & { message: string },
): Promise<SquashResult> {
  const merged = await mergeTrees(repository, merge);
  if ('conflicts' in merged) return merged;
  const commit = ['commit-tree', merged.tree, '-p', merge.base, '-F', '-'];
  return { commit: getOutputOrThrow(await runGitIn(repository, commit, merge.message)) };
}
