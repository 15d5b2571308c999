import { lstat, mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isCommitId } from '../../../../../base/common/commit-id';
import { hasGitEntry } from '../../../../../base/node/git';
import { connectToVostrelGit } from '../../../project-source/main/publishing/connect-to-vostrel-git';
import type { ManagedGitConnection } from '../../../project-source/main/publishing/managed-remote';
import { isRepositoryRoot } from './checkout-checks';
import { throwHandoffError } from './handoff-error';
import { importHistoryFromOldRepository } from './legacy-store';
import { type HandoffWorkspace, readHeadCommit } from './workspace';

export interface VostrelGitSetup {
  connection: ManagedGitConnection;
  /** The repository in which earlier versions stored the chat's code, outside the project. */
  legacyRepositoryPath: string;
}

/** Creates a repository outside the folder, then moves it in, so that the folder never contains an incomplete one. */
async function makeRepository({ root, git }: HandoffWorkspace): Promise<void> {
  const staging = await mkdtemp(join(dirname(root), '.vostrel-git-'));
  try {
    await git(['init', '--quiet', '--template=', '--initial-branch=main', staging]);
    await git(['-C', staging, 'config', '--local', 'vostrel.managed', 'true']);
    await rename(join(staging, '.git'), join(root, '.git'));
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** Returns whether the repository has no commit, or only the first one of a new project. */
async function hasNoHistory(workspace: HandoffWorkspace): Promise<boolean> {
  const { ask } = workspace;
  if (await ask('remote')) return false;
  const head = await readHeadCommit(workspace);
  if (!head) return (await ask('for-each-ref', '--count=1')) === '';
  const baseline = await ask('config', '--local', '--get', 'vostrel.starterBaseline');
  if (!isCommitId(baseline) || head !== baseline) return false;
  return (await ask('rev-list', '--parents', '-n', '1', baseline)) === baseline;
}

/**
 * Throws an error if the checkout is already connected to a repository other than the project's repository on Vostrel
 * Git, because only the user can resolve that.
 */
async function assertNotConnectedToOtherRepository({ ask, host }: HandoffWorkspace): Promise<void> {
  const setting = (name: string) => ask('config', '--local', '--get', name);
  const [name, url, remotes] = [
    await setting('vostrel.remote'),
    await setting('vostrel.remoteUrl'),
    (await ask('remote')).split('\n').filter(Boolean),
  ];
  if (name || url) {
    if (!name || url !== host.url || !remotes.includes(name)) {
      throwHandoffError(
        'The managed checkout remote identity differs from its saved destination. It was not changed.',
      );
    }
    if ((await ask('config', '--get', `remote.${name}.url`)) !== host.url) {
      const what = name === 'origin' ? 'origin' : 'remote identity';
      throwHandoffError(
        `The managed checkout ${what} points to a different repository. It was not changed.`,
      );
    }
    return;
  }
  const urls = await Promise.all(remotes.map((remote) => setting(`remote.${remote}.url`)));
  if (urls.filter((found) => found === host.url).length > 1) {
    throwHandoffError(
      'The managed checkout has multiple remotes for the same repository. It was not changed.',
    );
  }
}

/** Connects a folder to Vostrel Git. Throws if it already has a repository of the user. */
export async function connectHandoffFolderToVostrelGit(
  workspace: HandoffWorkspace,
  { connection, legacyRepositoryPath }: VostrelGitSetup,
): Promise<void> {
  const { root, ask, read, gitPath } = workspace;
  await mkdir(root, { recursive: true });
  if ((await lstat(root)).isSymbolicLink()) {
    throwHandoffError('Managed workspace paths must not be symbolic links.');
  }
  const gitEntry = hasGitEntry(root) ? await lstat(join(root, '.git')) : null;
  if (gitEntry && !gitEntry.isDirectory() && !gitEntry.isFile()) {
    throwHandoffError('Managed workspaces require a Git directory or linked worktree.');
  }
  if (gitEntry) {
    const isManaged = (await ask('config', '--get', 'vostrel.managed')) === 'true';
    if (!isManaged && !(await hasNoHistory(workspace))) {
      throwHandoffError('An existing user-owned Git checkout was left unchanged.');
    }
  } else {
    await makeRepository(workspace);
  }
  await assertNotConnectedToOtherRepository(workspace);
  await connectToVostrelGit(root, connection, gitPath);
  // Import the old history only into a main checkout. In a linked worktree, `.git` is a file, and its repository
  // already has a history.
  if (!gitEntry?.isFile()) await importHistoryFromOldRepository(workspace, legacyRepositoryPath);
  const isBare = (await read('rev-parse', '--is-bare-repository')) !== 'false';
  if (isBare || !(await isRepositoryRoot(workspace))) {
    throwHandoffError('Managed workspace is not an ordinary Git checkout.');
  }
}
