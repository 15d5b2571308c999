import {
  getRepositoryForMerge,
  type MergedCommits,
  mergeTrees,
  returnOnGitError,
  runGit,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';

/** Returns whether `base` already contains all changes of `head`, for example after a squash merge. */
export async function isMergedIntoBase(folder: string, commits: MergedCommits): Promise<boolean> {
  const merged = await mergeTrees(await getRepositoryForMerge(folder), commits);
  if ('conflicts' in merged) return false;
  const baseTree = await runGit(['rev-parse', `${commits.base}^{tree}`], folder);
  return merged.tree === baseTree;
}

const MAX_FILES = 50;
const MAX_COMMITS = 100;

/** Returns whether `base` has ever contained all changes of `head`, even if later commits have modified them. */
export async function wasHeadEverMergedIntoBase(folder: string, { base, head }: MergedCommits) {
  if (await isMergedIntoBase(folder, { base, head })) return true;
  const listChanged = ['diff', '--name-only', '--no-renames', '-z', `${base}...${head}`];
  const files = await runGitAndSplitOutputAtNul(listChanged, folder).catch(returnOnGitError([]));
  if (files.length === 0) return false;

  const paths = files.slice(0, MAX_FILES).map((name) => `:(top,literal)${name}`);
  const range = ['--first-parent', `--max-count=${MAX_COMMITS}`, base, `^${head}`];
  const commits = await runGit(['rev-list', ...range, '--', ...paths], folder);
  for (const commit of commits.split('\n').filter(Boolean)) {
    if (await isMergedIntoBase(folder, { base: commit, head })) return true;
  }
  return false;
}
