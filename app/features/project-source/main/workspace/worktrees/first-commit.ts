import { mkdtemp, rm } from 'node:fs/promises';
import { devNull, tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCheckoutRoot, saveStagedFilesToRestoreLater } from '../../../../../../base/node/git';
import { findAuthorOptionsForCommit } from '../../publishing/commit';
import { BASELINE_KEY, VOSTREL_IDENTITY } from '../../starters/starter-baseline';
import { getGitOutput, runGitForCheckpoint } from '../checkpoints/checkpoint-git';
import { stageFilesForCheckpoint } from '../checkpoints/stage-project';

/**
 * Creates the first commit of a repository that has none. Without it, a chat's branch and the main branch would have no
 * common history. The commit contains the files that a backup would contain, except those that the user's global
 * settings ignore. The caller must hold the project's git lock.
 */
export async function makeFirstCommit(project: string): Promise<void> {
  const git = (args: readonly string[], options = {}) =>
    runGitForCheckpoint(args, project, { ...options, appliesUserIgnoreRules: true });
  const read = async (...args: string[]) => (await getGitOutput(git(args))).trim();
  const currentCommit = await git(['rev-parse', '--verify', '--quiet', 'HEAD']);
  if (currentCommit.code === 0) return;

  const restoreStagedFiles = await saveStagedFilesToRestoreLater(getCheckoutRoot(project), []);
  const workFolder = await mkdtemp(join(tmpdir(), 'first-commit-'));
  // Unlike a backup, which stages files in a separate repository, this stages them in the project's own repository.
  const staging = { project, inProject: git, inStore: git, excludesFile: devNull, workFolder };
  await stageFilesForCheckpoint(staging, null).finally(() =>
    rm(workFolder, { recursive: true, force: true }),
  );
  const tree = await read('write-tree');
  // Restores the user's staged files, because they may include some that the commit leaves out, such as a file with
  // secrets.
  await restoreStagedFiles();

  const identityOptions = await findAuthorOptionsForCommit(project, {
    resolveIdentity: async () => VOSTREL_IDENTITY,
  });
  const commit = await read(...(identityOptions ?? []), 'commit-tree', tree, '-m', 'First commit');
  const existingBranch = await read('for-each-ref', '--count=1', 'refs/heads', 'refs/remotes');
  // If the repository has no other branches, this commit is the project's first, so record that Vostrel made it.
  if (!existingBranch) await read('config', BASELINE_KEY, commit);
  await read('update-ref', '-m', 'commit (initial): First commit', 'HEAD', commit, '');
}
