import type { HidingRule } from '../hidden-file';
import { listNewEnvFiles } from './exclude-env-files';
import { listWithGit } from './run-git';

export type CommitExtent = 'all' | 'staged';

/**
 * Lists the files that a commit would reveal: a collaborator can't see them now, but everyone with access to the
 * repository could read them afterwards.
 */
export async function listHiddenFilesInCommit(
  root: string,
  committedFiles: CommitExtent,
  isHidden: HidingRule,
): Promise<string[]> {
  const secrets = await listNewEnvFiles(root);
  const isShown = (path: string) => isHidden(path) && !secrets.has(path);
  const list = (...args: string[]) => listWithGit([...args, '--no-renames', '-z'], root);
  if (committedFiles === 'staged') {
    const staged = await list('diff', '--cached', '--diff-filter=d', '--name-only');
    return staged.filter(isShown);
  }
  const status = ['--no-optional-locks', 'status', '--porcelain', '--untracked-files=all'];
  return (await list(...status)).flatMap((record) => {
    const [state, path] = [record.slice(0, 2), record.slice(3)];
    return !state.includes('D') && isShown(path) ? [path] : [];
  });
}
