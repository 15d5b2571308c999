import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { GitUnanswered } from './git-answers';
import { resolvedGitPath } from './git-environment';
import { splitList } from './git-lists';
import { type CommandResult, runCommand } from './run-command';
import { runGit } from './run-git';

export interface MergeRepository {
  gitPath: string;
  /** Also of bare repositories. */
  gitFolder: string;
  /** The whole environment of git; names the author of the commit. */
  env: NodeJS.ProcessEnv;
}

/** To merge commits of a checkout's repository; nothing in the checkout is touched. */
export const repositoryOf = async (
  checkout: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<MergeRepository> => ({
  gitPath: resolvedGitPath,
  gitFolder: resolve(checkout, await runGit(['rev-parse', '--git-common-dir'], checkout)),
  env,
});

export interface MergedCommits {
  /** The commit that the new one follows. */
  base: string;
  /** The commit whose changes it takes. */
  head: string;
  /**
   * The last commit of the head's branch whose work was squashed into the base's. Only what follows it is
   * new: the rest may have been changed again since, or taken back.
   */
  known?: string | null;
}

type SquashResult = { commit: string } | { conflicts: string[] };

const MERGE_TIMEOUT_MS = 60_000;
/** What git ends with when it doesn't know an option. */
const USAGE = 129;

function succeeded({ code, stdout, stderr }: CommandResult): string {
  if (code !== 0) throw new Error(stderr.trim() || 'Git could not merge.');
  return stdout.trim();
}

type MergedTree = { tree: string } | { conflicts: string[] };

/** For versions of git that merge only where files lie. */
async function mergeInWorktree(
  { gitPath, gitFolder, env }: MergeRepository,
  { base, head }: MergedCommits,
): Promise<MergedTree> {
  const folder = await mkdtemp(join(tmpdir(), 'merge-'));
  const files = join(folder, 'files');
  const options = { env, timeoutMs: MERGE_TIMEOUT_MS };
  const outside = (...args: string[]) =>
    runCommand(gitPath, [`--git-dir=${gitFolder}`, ...args], folder, options);
  const inside = (...args: string[]) => runCommand(gitPath, args, files, options);
  // Git squashes nothing where its user has it always make a merge commit, or never.
  const flags = ['--squash', '--ff', '--allow-unrelated-histories'];
  try {
    succeeded(await outside('worktree', 'add', '--quiet', '--detach', files, base));
    const merged = await inside('merge', ...flags, head);
    const unmerged = succeeded(await inside('diff', '--name-only', '--diff-filter=U', '-z'));
    if (unmerged) return { conflicts: splitList(unmerged) };
    succeeded(merged);
    return { tree: succeeded(await inside('write-tree')) };
  } finally {
    await rm(folder, { recursive: true, force: true });
    await runCommand(gitPath, [`--git-dir=${gitFolder}`, 'worktree', 'prune'], tmpdir(), options);
  }
}

/** For what is in no branch, whoever commits. */
export const NOBODY = ['-c', 'user.name=Vostrel', '-c', 'user.email=vostrel@localhost'];

const runIn = (
  { gitPath, gitFolder, env }: MergeRepository,
  args: string[],
  stdin?: string,
): Promise<CommandResult> =>
  runCommand(gitPath, [`--git-dir=${gitFolder}`, ...args], gitFolder, {
    env,
    stdin,
    timeoutMs: MERGE_TIMEOUT_MS,
  });

/**
 * Whether the known commit says more of the two branches than what they have in common: not where they
 * have met since it was squashed.
 */
export async function isKnownNewest(
  repository: MergeRepository,
  { base, head, known }: MergedCommits,
): Promise<boolean> {
  if (!known) return false;
  const found = await runIn(repository, ['merge-base', '--all', base, head]);
  // Histories that were begun apart have nothing in common, of which git says nothing.
  const common = found.code === 1 && !found.stderr ? '' : succeeded(found);
  const newer = [
    'rev-list',
    '--max-count=1',
    ...common.split('\n').filter(Boolean),
    '--not',
    known,
  ];
  return !succeeded(await runIn(repository, newer));
}

/** The base as a commit that also follows the known one, from which git then looks at both sides. */
async function followKnown(repository: MergeRepository, merge: MergedCommits): Promise<string> {
  const { base, known } = merge;
  if (!known || !(await isKnownNewest(repository, merge))) return base;
  const parents = ['-p', base, '-p', known];
  const commit = ['commit-tree', `${base}^{tree}`, ...parents, '-m', 'Known work'];
  return succeeded(await runIn(repository, [...NOBODY, ...commit]));
}

const IS_ABOUT_MERGES = /\b(?:merge|binary)\b/;

/**
 * A project can say how git merges some of its files, such as a list to which everybody adds lines. Git
 * reads that only where files lie.
 */
async function withAttributesOf<Result>(
  repository: MergeRepository,
  commit: string,
  merge: (settings: string[]) => Promise<Result>,
): Promise<Result> {
  const read = ['cat-file', 'blob', `${commit}:.gitattributes`];
  const { code, stdout, spawnError } = await runIn(repository, read);
  if (spawnError) throw new GitUnanswered('Git could not merge.');
  if (code !== 0 || !IS_ABOUT_MERGES.test(stdout)) return merge([]);
  const folder = await mkdtemp(join(tmpdir(), 'merge-'));
  try {
    const file = join(folder, 'attributes');
    await writeFile(file, stdout);
    return await merge(['-c', `core.attributesFile=${file}`]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** How both commits look together. Nothing is checked out, and no branch moves. */
export async function mergeTrees(
  repository: MergeRepository,
  merge: MergedCommits,
): Promise<MergedTree> {
  const followed = { base: await followKnown(repository, merge), head: merge.head };
  const flags = ['--allow-unrelated-histories', '--name-only', '--no-messages', '-z'];
  const commits = [followed.base, followed.head];
  const merged = await withAttributesOf(repository, merge.base, (settings) =>
    runIn(repository, [...settings, 'merge-tree', '--write-tree', ...flags, ...commits]),
  );
  if (merged.code === USAGE) return mergeInWorktree(repository, followed);
  const [tree = '', ...conflicts] = splitList(merged.stdout);
  if (merged.code === 1 && tree) return { conflicts };
  succeeded(merged);
  return { tree };
}

/**
 * One commit upon the base with all that the head changes. No branch moves: whoever moves one to it lets
 * git check that it still stands at exactly that base.
 */
export async function squashMerge(
  repository: MergeRepository,
  merge: MergedCommits & { message: string },
): Promise<SquashResult> {
  const merged = await mergeTrees(repository, merge);
  if ('conflicts' in merged) return merged;
  const commit = ['commit-tree', merged.tree, '-p', merge.base, '-F', '-'];
  return { commit: succeeded(await runIn(repository, commit, merge.message)) };
}
