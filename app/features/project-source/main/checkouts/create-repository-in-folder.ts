import { access, constants } from 'node:fs/promises';
import { createFence } from '../../../../../base/common/fence';
import { hasText } from '../../../../../base/common/non-empty-text';
import { canonicalRuntimePath } from '../../../../../base/node/canonical-path';
import { isPathInsideRoot } from '../../../../../base/node/file-identity';
import {
  createOfflineGitEnvironment,
  getCheckoutRoot,
  hasGitEntry,
  initializeGitRepository,
  runGitCommand,
} from '../../../../../base/node/git';
import type { IpcResult } from '../../../../shared/ipc-result';
import type { GitContext } from '../../contract/git-context';
import { buildLocalContext } from '../workspace/git-context';
import type { CheckoutServices } from './checkout-services';
import { ACCESS_CHANGED, excludeEnvFilesAndNodeModulesFromGit } from './project-git';
import type { ProjectOrigins } from './project-origins';

/**
 * Returns the enclosing repository if it already tracks files in this folder, and null otherwise. Git runs offline,
 * because a fetch could start programs that are named in the repository's settings, and the user hasn't allowed these
 * programs yet.
 */
export async function findEnclosingRepository(folder: string): Promise<string | null> {
  const topLevel = getCheckoutRoot(folder);
  if (topLevel === folder) return null;
  const run = { env: createOfflineGitEnvironment() };
  const { stdout } = await runGitCommand(['ls-files', '--', '.'], folder, run);
  return stdout ? topLevel : null;
}

/**
 * Checks whether a folder is or contains the home folder. Such a folder can't be a project, because agents and backups
 * would get all of the user's files.
 */
export const containsHomeFolder = (folder: string, homeFolder: string): boolean =>
  isPathInsideRoot(folder, canonicalRuntimePath(homeFolder));

/** Creates a git repository in the folder that the user has just chosen, so that it can be opened as a project. */
export async function createRepositoryInChosenFolder(
  path: unknown,
  { getCheckoutLinkAuth, homeFolder, roots }: CheckoutServices,
  origins: ProjectOrigins,
): Promise<IpcResult<{ context: GitContext }>> {
  const generation = roots.registry.generation();
  const isCurrent = createFence(roots.registry.generation, () => getCheckoutLinkAuth()?.accountId);
  const root = hasText(path) ? origins.getPickedRoot(path) : null;
  if (!root) return { success: false, error: 'Choose the folder again.' };
  if (containsHomeFolder(root.path, homeFolder)) {
    throw new Error(
      'This folder contains all your personal files. Choose the folder of a single project.',
    );
  }
  const enclosingRepository = await findEnclosingRepository(root.path);
  if (enclosingRepository) {
    throw new Error(
      `This folder is part of the Git repository in ${enclosingRepository}. Choose that folder instead.`,
    );
  }
  const approval = { root, isCurrent };
  const isTrusted = await roots.remember(root.path, { generation, approval });
  if (!isTrusted || !isCurrent()) throw new Error(ACCESS_CHANGED);
  const isNew = !hasGitEntry(root.path);
  // Checks write access first, because git's own error doesn't tell the user what to do.
  if (isNew) await access(root.path, constants.W_OK);
  const initialization = await initializeGitRepository(root.path);
  if (initialization.code !== 0)
    throw new Error(initialization.stderr.trim() || 'Git could not create a repository.');
  if (isNew) await excludeEnvFilesAndNodeModulesFromGit(root.path);
  origins.recordRepositoryCreation(root.path);
  return { success: true, context: await buildLocalContext(root.path) };
}
