import {
  findSettingValue,
  resolvedGitPath,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { filterWorktreesOfProject, listGitWorktrees } from '../roots/worktree-list';
import { waitForOngoingMainBranchPush } from './initialize-managed-checkout';
import { removeLegacyManagedHooks } from './legacy-hooks';
import {
  configureManagedRemote,
  type ManagedGitConnection,
  readCheckoutSettings,
} from './managed-remote';

interface ConnectedCheckout {
  /** The project folder. The checkout is either this folder itself or one of its worktrees. */
  projectFolder: string;
  /** The name of the git remote whose URL points to Vostrel Git. */
  remote: string;
}

/**
 * Connects a project's repository to Vostrel Git for pull requests and publishing. Works with any existing commits.
 * Don't call this function while holding a checkout's git lock. The function waits for the lock of the project folder,
 * which could cause a deadlock.
 */
export async function connectToVostrelGit(
  checkout: string,
  connection: ManagedGitConnection,
  gitPath = resolvedGitPath,
): Promise<ConnectedCheckout> {
  const [projectFolder] = await filterWorktreesOfProject(
    checkout,
    await listGitWorktrees(checkout),
  );
  if (!projectFolder) {
    throw new Error(
      'The project folder has no Git repository. Create one with git init, then try again.',
    );
  }

  const ready = await withProjectGitLock(projectFolder, async () => {
    const settings = await readCheckoutSettings(projectFolder, gitPath);
    // Marks the repository as initialized. Otherwise, the next backup would create or move the main branch.
    if (findSettingValue(settings, 'vostrel.initialized') !== 'true') {
      await runGit(['config', '--local', 'vostrel.initialized', 'true'], projectFolder, {
        gitPath,
      });
    }
    const remote = await configureManagedRemote(projectFolder, connection, gitPath, settings);
    await removeLegacyManagedHooks(projectFolder, gitPath, settings);
    return { projectFolder, remote };
  });
  await waitForOngoingMainBranchPush(projectFolder);
  return ready;
}
