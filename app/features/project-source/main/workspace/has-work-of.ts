import {
  getMergeRepository,
  listWithGit,
  type MergedCommits,
  mergeTrees,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';

/** Whether the base has all that the head would bring, also when it came by a squash. */
export async function hasWorkOf(folder: string, commits: MergedCommits): Promise<boolean> {
  const both = await mergeTrees(await getMergeRepository(folder), commits);
  if ('conflicts' in both) return false;
  return both.tree === (await runGit(['rev-parse', `${commits.base}^{tree}`], folder));
}

const MOST_FILES = 50;
const MOST_COMMITS = 100;

/** Whether the base has ever had what the head brings, also if it has changed that work since. */
export async function hasHadWorkOf(folder: string, { base, head }: MergedCommits) {
  if (await hasWorkOf(folder, { base, head })) return true;
  const changed = ['diff', '--name-only', '--no-renames', '-z', `${base}...${head}`];
  const files = await listWithGit(changed, folder).catch(returnOnGitError([]));
  const paths = files.slice(0, MOST_FILES).map((name) => `:(top,literal)${name}`);
  const range = ['--first-parent', `--max-count=${MOST_COMMITS}`, base, `^${head}`];
  const list = files.length > 0 ? await runGit(['rev-list', ...range, '--', ...paths], folder) : '';
  for (const commit of list.split('\n').filter(Boolean)) {
    if (await hasWorkOf(folder, { base: commit, head })) return true;
  }
  return false;
}
