import type { FileHidingRule } from '../hidden-file';
import { listNewEnvFiles } from './exclude-env-files';
import { runGitAndSplitOutputAtNul } from './run-git';

export type AllOrStagedChanges = 'all' | 'staged';

/**
 * Lists the files that a commit would reveal: a collaborator can't see them now, but everyone with access to the
 * repository could read them afterwards.
 */
export async function listHiddenFilesInNextCommit(
  root: string,
  changesToCommit: AllOrStagedChanges,
  isHiddenFromCollaborator: FileHidingRule,
): Promise<string[]> {
  const excludedFiles = await listNewEnvFiles(root);
  const wouldBeRevealed = (path: string) =>
    isHiddenFromCollaborator(path) && !excludedFiles.has(path);
  const list = (...args: string[]) =>
    runGitAndSplitOutputAtNul([...args, '--no-renames', '-z'], root);
  if (changesToCommit === 'staged') {
    const stagedFiles = await list('diff', '--cached', '--diff-filter=d', '--name-only');
    return stagedFiles.filter(wouldBeRevealed);
  }
  const status = ['--no-optional-locks', 'status', '--porcelain', '--untracked-files=all'];
  // Each record consists of two characters for the state, a space and the path.
  const records = await list(...status);
  const isDeleted = (record: string) => record.slice(0, 2).includes('D');
  return records
    .filter((record) => !isDeleted(record))
    .map((record) => record.slice(3))
    .filter(wouldBeRevealed);
}
