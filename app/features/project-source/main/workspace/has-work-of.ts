import {
  getRepositoryForMerge,
  type MergedCommits,
  mergeTrees,
  returnOnGitError,
  runGit,
  runGitListCommand,
} from '../../../../../base/node/git';

/** Returns whether `base` already contains all changes of `head`, for example after a squash merge. */
export async function hasWorkOf(folder: string, commits: MergedCommits): Promise<boolean> {
  const merged = await mergeTrees(await getRepositoryForMerge(folder), commits);
  if ('conflicts' in merged) return false;
  return merged.tree === (await runGit(['rev-parse', `${commits.base}^{tree}`], folder));
}

const MOST_FILES = 50;
const MOST_COMMITS = 100;

/** Returns whether `base` has ever contained all changes of `head`, even if later commits have modified them. */
export async function hasHadWorkOf(folder: string, { base, head }: MergedCommits) {
  if (await hasWorkOf(folder, { base, head })) return true;
  const changed = ['diff', '--name-only', '--no-renames', '-z', `${base}...${head}`];
  const files = await runGitListCommand(changed, folder).catch(returnOnGitError([]));
  const paths = files.slice(0, MOST_FILES).map((name) => `:(top,literal)${name}`);
  const range = ['--first-parent', `--max-count=${MOST_COMMITS}`, base, `^${head}`];
  const list = files.length > 0 ? await runGit(['rev-list', ...range, '--', ...paths], folder) : '';
  for (const commit of list.split('\n').filter(Boolean)) {
    if (await hasWorkOf(folder, { base: commit, head })) return true;
  }
  return false;
}
