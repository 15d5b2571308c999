import {
  findSettingValue,
  resolvedGitPath,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { listGitWorktrees, worktreesOfRepository } from '../roots/worktree-list';
import { whenMainIsSent } from './initialize-managed-checkout';
import { removeLegacyManagedHooks } from './legacy-hooks';
import {
  configureManagedRemote,
  type ManagedGitConnection,
  readCheckoutSettings,
} from './managed-remote';

interface ReadyCheckout {
  /** The project's own folder, of which the checkout may be a worktree. */
  projectFolder: string;
  /** The name of the remote that leads to Vostrel Git. */
  remote: string;
}

/**
 * Lets a project's repository have its pull requests and publications on Vostrel Git, whatever
 * history it has. It takes the git lock of the project's own folder: call it before you take a lock
 * of a checkout.
 */
export async function readyManagedCheckout(
  checkout: string,
  connection: ManagedGitConnection,
  gitPath = resolvedGitPath,
): Promise<ReadyCheckout> {
  const [projectFolder] = await worktreesOfRepository(checkout, await listGitWorktrees(checkout));
  if (!projectFolder) throw new Error('Vostrel Git needs a git repository of the project itself.');

  const ready = await withProjectGitLock(projectFolder, async () => {
    const settings = await readCheckoutSettings(projectFolder, gitPath);
    // First, or the next backup takes the branches for its own and moves them.
    if (findSettingValue(settings, 'vostrel.initialized') !== 'true') {
      await runGit(['config', '--local', 'vostrel.initialized', 'true'], projectFolder, {
        gitPath,
      });
    }
    const remote = await configureManagedRemote(projectFolder, connection, gitPath, settings);
    await removeLegacyManagedHooks(projectFolder, gitPath, settings);
    return { projectFolder, remote };
  });
  await whenMainIsSent(projectFolder);
  return ready;
}
