/*
 * Connects real temporary repositories to the managed remote and checks what that does to their
 * history. The first test connects through a worktree, then initializes the same project from a
 * checkpoint, and compares all refs and commits from before both steps with those after them. The
 * second test covers a folder in which there is nothing to connect.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { withProjectGitLock } from '../../../../../base/node/git';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { commitFile, createTemporaryFolder, makeRepository } from '../project-fixture';
import { ensureCheckpointRepository } from '../workspace/checkpoints/checkpoint-repository';
import { createCheckpoint } from '../workspace/checkpoints/create-checkpoint';
import { connectToVostrelGit } from './connect-to-vostrel-git';
import { initializeManagedCheckout } from './initialize-managed-checkout';

const projectId = 'proj_0123456789ab';
const connection = {
  remoteUrl: `https://127.0.0.1:4711/01/${projectId}.git`,
  credentialHelper: '!helper',
};

it('connecting a worktree to Vostrel Git connects its whole repository without changing any branches', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  const [project, chat] = [join(folder, 'shop'), join(folder, 'chat')];
  const git = (...args: string[]) => runGit(args, project);
  await runGit(['init', '-q', project], folder);
  await makeRepository(project);
  await git('worktree', 'add', '-q', '-b', 'idea', chat);
  await commitFile(project, 'own.txt', 'mine');
  // Prints each commit reachable from any ref, together with the refs that point to it. Comparing
  // this text later detects a new commit as well as a moved, added or deleted branch.
  const history = await git('log', '--all', '--format=%H %D');

  const ready = { projectFolder: project, remote: 'origin' };
  expect(await connectToVostrelGit(chat, connection)).toEqual(ready);
  expect(await runGit(['remote', 'get-url', 'origin'], chat)).toBe(connection.remoteUrl);

  const repositoryPath = join(folder, 'checkpoints.git');
  await ensureCheckpointRepository(repositoryPath);
  const identity = { name: 'V', email: 'v@x' };
  const { commit } = await createCheckpoint({ projectPath: project, repositoryPath, identity });
  // The lock can be taken only now, because `connectToVostrelGit` waits for the same lock and
  // would deadlock inside it. Connecting has already marked the repository as initialized, so this
  // call must leave the main branch alone.
  await withProjectGitLock(project, () =>
    initializeManagedCheckout({
      root: project,
      projectId,
      connection,
      checkpointRepository: repositoryPath,
      checkpointSha: commit,
    }),
  );
  expect(await git('log', '--all', '--format=%H %D')).toBe(history);
});

it('connecting to Vostrel Git fails in a folder without a repository', async () => {
  const folder = await createTemporaryFolder(onTestFinished);
  await expect(connectToVostrelGit(folder, connection)).rejects.toThrow('has no Git repository');
});
