import { mkdtemp, rm } from 'node:fs/promises';
import { devNull, tmpdir } from 'node:os';
import { join } from 'node:path';
import { getCheckoutRoot, saveStagedFilesForRestaging } from '../../../../../../base/node/git';
import { findMissingIdentity } from '../../publishing/commit';
import { BASELINE_KEY, NOBODY } from '../../starters/starter-baseline';
import { answerOf, runCheckpointGit } from '../checkpoints/checkpoint-git';
import { stageProject } from '../checkpoints/stage-project';

/**
 * Creates the first commit of a repository that has none. Without it, a chat's branch and the main branch would have no
 * common history. The commit contains the same files as a backup, except those that the user's global settings ignore.
 * The caller must hold the project's git lock.
 */
export async function makeFirstCommit(project: string): Promise<void> {
  const git = (args: readonly string[], options = {}) =>
    runCheckpointGit(args, project, { ...options, ignoresAsUser: true });
  const read = async (...args: string[]) => (await answerOf(git(args))).trim();
  const isBegun = (await git(['rev-parse', '--verify', '--quiet', 'HEAD'])).code === 0;
  if (isBegun) return;
  const stageAgain = await saveStagedFilesForRestaging(getCheckoutRoot(project), []);
  const workFolder = await mkdtemp(join(tmpdir(), 'first-commit-'));
  const staging = { project, inProject: git, inStore: git, excludesFile: devNull, workFolder };
  await stageProject(staging, null).finally(() => rm(workFolder, { recursive: true, force: true }));
  const identity =
    (await findMissingIdentity(project, { resolveIdentity: async () => NOBODY })) ?? [];
  const tree = await read('write-tree');
  // Restores the user's staged files, which may include some that the commit leaves out, such as a file with secrets.
  await stageAgain();
  const commit = await read(...identity, 'commit-tree', tree, '-m', 'First commit');
  // Backups may continue this history unless the user has other branches already.
  const isNew = !(await read('for-each-ref', '--count=1', 'refs/heads', 'refs/remotes'));
  if (isNew) await read('config', BASELINE_KEY, commit);
  await read('update-ref', '-m', 'commit (initial): First commit', 'HEAD', commit, '');
}
