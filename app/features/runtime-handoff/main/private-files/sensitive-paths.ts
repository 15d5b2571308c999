/*
 * Finds project files whose paths suggest secrets and takes them out of Git's reach without
 * deleting them. Both exported functions select paths through `findSensitive`, one from the index
 * alone, the other from known and new files. The latter adds ignore rules first and then uses the
 * former to clean the index.
 */
import {
  couldCommittedFileContainSecrets,
  isSensitiveProjectPath,
} from '../../../../../base/common/sensitive-project-path';
import { splitAtNul } from '../../../../../base/node/git';
import { KNOWN_AND_NEW } from '../source/checkout-checks';
import { type HandoffWorkspace, readHeadCommit, runGitWithPaths } from '../source/workspace';
import { preservePrivatePaths } from './private-exclusions';

async function findSensitive(
  workspace: HandoffWorkspace,
  paths: readonly string[],
): Promise<string[]> {
  const sensitive = paths.filter(isSensitiveProjectPath);
  const areAllSecret = sensitive.every(couldCommittedFileContainSecrets);
  // Skips listing HEAD if the answer can't change the result, or if there is no commit to list.
  if (areAllSecret || !(await readHeadCommit(workspace))) return sensitive;
  const committed = new Set(await workspace.list('ls-tree', '-r', '-z', '--name-only', 'HEAD'));
  // A sensitive path that is already committed is spared, unless even a committed file there could
  // contain secrets.
  return sensitive.filter((path) => couldCommittedFileContainSecrets(path) || !committed.has(path));
}

/** Removes files with secrets from the next commit. They stay on the disk. */
export async function untrackSensitivePaths(workspace: HandoffWorkspace): Promise<void> {
  const tracked = await workspace.list('ls-files', '--cached', '-z');
  const sensitive = await findSensitive(workspace, tracked);
  await runGitWithPaths(workspace, ['update-index', '--force-remove'], sensitive);
}

/** Makes git ignore the project's files with secrets and stop tracking them. Returns whether there are such files. */
export async function excludeSensitivePathsFromGit(workspace: HandoffWorkspace): Promise<boolean> {
  const paths = new Set(splitAtNul(await workspace.git(KNOWN_AND_NEW)));
  const sensitive = await findSensitive(workspace, [...paths]);
  if (sensitive.length === 0) return false;
  // Comes first because it can throw, and then the index is still untouched.
  await preservePrivatePaths(workspace, sensitive);
  await untrackSensitivePaths(workspace);
  return true;
}
