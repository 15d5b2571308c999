import { lstat } from 'node:fs/promises';
import {
  getParentFolders,
  returnOnGitError,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import { decodeGitPath, joinGitPath } from '../workspace/checkpoints/checkpoint-git';
import { readVersionsOfUncommittedFiles } from '../workspace/worktrees/file-versions';

/** The number of paths that are passed to git at once, because the length of a command line is limited. */
const PATHS_AT_ONCE = 1000;

/**
 * Lists untracked and ignored files that a merge of the commit would replace. Git would overwrite ignored files without
 * a warning, and would refuse the merge because of untracked ones.
 */
async function listFilesInTheWay(root: string, commit: string): Promise<string[]> {
  // Reads the names as Latin-1, which keeps every byte, because they may not be valid UTF-8.
  const list = (...args: string[]) => runGitAndSplitOutputAtNul(args, root, { encoding: 'latin1' });
  const flags = ['-r', '--name-only', '--no-renames', '--diff-filter=A', '-z'];
  const addedFiles = new Set(
    await list('diff-tree', ...flags, 'HEAD', commit, '--').catch(returnOnGitError([])),
  );
  const addedFolders = [...addedFiles].flatMap(getParentFolders);

  const existingPaths: string[] = [];
  for (const name of new Set([...addedFiles, ...addedFolders])) {
    const status = await lstat(joinGitPath(root, name)).catch(() => null);
    const isInTheWay = status && (addedFiles.has(name) || !status.isDirectory());
    if (isInTheWay) existingPaths.push(decodeGitPath(name));
  }

  const untracked: string[] = [];
  for (let start = 0; start < existingPaths.length; start += PATHS_AT_ONCE) {
    const paths = existingPaths.slice(start, start + PATHS_AT_ONCE);
    const listUntracked = ['--literal-pathspecs', 'ls-files', '--others', '-z', '--', ...paths];
    untracked.push(...(await list(...listUntracked)));
  }

  // Git lists a nested repository as a folder with a slash at the end.
  const isRepository = (name: string) => name.endsWith('/');
  const files = untracked.filter((name) => !isRepository(name));
  // Files with the same content as in the commit can be replaced without a loss.
  const differentFiles = await readVersionsOfUncommittedFiles(root, files, { commit });
  return untracked
    .filter((name) => isRepository(name) || differentFiles.has(name))
    .map(decodeGitPath);
}

/**
 * Returns a sentence that asks the user to move these files before a merge, or an empty text if there are none. The
 * sentence names all files, because git would overwrite those that aren't moved.
 */
export async function describeFilesBlockingMerge(root: string, commit: string): Promise<string> {
  const names = await listFilesInTheWay(root, commit);
  return names.length > 0
    ? `Before you merge, move ${names.join(', ')} out of the project folder.`
    : '';
}
