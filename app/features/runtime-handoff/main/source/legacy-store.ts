import { join } from 'node:path';
import { isCommitId } from '../../../../../base/common/commit-id';
import { getBranchName, returnOnGitError, runGit } from '../../../../../base/node/git';
import { pathExists } from '../../../../../base/node/path-exists';
import { isCloudGeneratedBranchName } from './revision';
import { createEnvironmentWithoutGitVariables, type HandoffWorkspace } from './workspace';

const MIGRATED = 'refs/vostrel/migration';
const OUTPUT_BYTES = 16 * 1024 * 1024;

/** Returns whether the branch can be moved to this commit without losing any of the user's commits. */
async function maySetBranch(
  { ask, succeeds }: HandoffWorkspace,
  branch: string,
  commit: string,
): Promise<boolean> {
  const present = await ask('rev-parse', '--verify', '--quiet', `refs/heads/${branch}^{commit}`);
  if (!present) return true;
  const starter = await ask('config', '--local', '--get', 'vostrel.starterBaseline');
  return present === starter || succeeds('merge-base', '--is-ancestor', present, commit);
}

/**
 * Imports the history that earlier versions stored outside the project. This happens only once. A branch that has newer
 * commits isn't changed, and the old history remains available under `refs/vostrel/migration`.
 */
export async function importHistoryFromOldRepository(
  workspace: HandoffWorkspace,
  oldRepositoryPath: string,
): Promise<void> {
  const { root, git, ask, gitPath } = workspace;
  const hasOldRepository = await pathExists(join(oldRepositoryPath, 'HEAD'));
  const isDone = () => ask('config', '--local', '--get', 'vostrel.migrationComplete');
  if (!hasOldRepository || (await isDone()) === 'true') return;
  const refs = [`+refs/heads/*:${MIGRATED}/heads/*`, `+refs/vostrel/*:${MIGRATED}/vostrel/*`];
  await git(['fetch', '--quiet', '--no-tags', oldRepositoryPath, ...refs]);
  const runInOldRepository = (...args: string[]) =>
    runGit(['--git-dir', oldRepositoryPath, ...args], root, {
      gitPath,
      env: createEnvironmentWithoutGitVariables(),
      maxOutputBytes: OUTPUT_BYTES,
    }).catch(returnOnGitError(''));
  const head = await runInOldRepository('rev-parse', '--verify', 'HEAD');
  if (!isCommitId(head)) return;
  const oldBranch = getBranchName(await runInOldRepository('symbolic-ref', '--quiet', 'HEAD'));
  const branch = isCloudGeneratedBranchName(oldBranch) ? oldBranch : 'main';
  if (await maySetBranch(workspace, branch, head)) {
    // Switches to the branch with low-level commands, because `git switch` would change the user's files.
    await git(['update-ref', `refs/heads/${branch}`, head]);
    await git(['symbolic-ref', 'HEAD', `refs/heads/${branch}`]);
    await git(['read-tree', head]);
  }
  await git(['config', '--local', 'vostrel.migrationComplete', 'true']);
}
