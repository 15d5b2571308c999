import { type MergedCommits, mergeTrees, repositoryOf, runGit } from '../../../../../base/node/git';

/** Whether the base has all that the head would bring, also when it came by a squash. */
export async function hasWorkOf(folder: string, commits: MergedCommits): Promise<boolean> {
  const both = await mergeTrees(await repositoryOf(folder), commits);
  if ('conflicts' in both) return false;
  return both.tree === (await runGit(['rev-parse', `${commits.base}^{tree}`], folder));
}
