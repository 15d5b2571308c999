import { mkdtemp, rm } from 'node:fs/promises';
import { devNull, tmpdir } from 'node:os';
import { join } from 'node:path';
import { recordStagedFiles, topLevelOf } from '../../../../../../base/node/git';
import { findMissingIdentity } from '../../publishing/commit';
import { BASELINE_KEY, NOBODY } from '../../starters/starter-baseline';
import { answerOf, runCheckpointGit } from '../checkpoints/checkpoint-git';
import { stageProject } from '../checkpoints/stage-project';

/**
 * Makes the first commit of a repository that has none, of all that backups take but for what its user
 * ignores everywhere: else a chat's branch would have nothing in common with the one into which its work is
 * to go. The caller holds the project's git lock.
 */
export async function makeFirstCommit(project: string): Promise<void> {
  const git = (args: readonly string[], options = {}) =>
    runCheckpointGit(args, project, { ...options, ignoresAsUser: true });
  const ask = async (...args: string[]) => (await answerOf(git(args))).trim();
  const isBegun = (await git(['rev-parse', '--verify', '--quiet', 'HEAD'])).code === 0;
  if (isBegun) return;
  const stageAgain = await recordStagedFiles(topLevelOf(project), []);
  const workFolder = await mkdtemp(join(tmpdir(), 'first-commit-'));
  const staging = { project, inProject: git, inStore: git, excludesFile: devNull, workFolder };
  await stageProject(staging, null).finally(() => rm(workFolder, { recursive: true, force: true }));
  const identity =
    (await findMissingIdentity(project, { resolveIdentity: async () => NOBODY })) ?? [];
  const tree = await ask('write-tree');
  // Such as a file with secrets, which he may commit himself.
  await stageAgain();
  const commit = await ask(...identity, 'commit-tree', tree, '-m', 'First commit');
  // Backups leave a history alone that they take for the user's own, as the other branches are.
  const isNew = !(await ask('for-each-ref', '--count=1', 'refs/heads', 'refs/remotes'));
  if (isNew) await ask('config', BASELINE_KEY, commit);
  await ask('update-ref', '-m', 'commit (initial): First commit', 'HEAD', commit, '');
}
