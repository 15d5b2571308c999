import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createFence } from '../../../../../base/common/fence';
import {
  getCheckoutRoot,
  getProjectFolderOfWorktree,
  hasImportableGitRepository,
  isChatWorktree,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import type { KnownFolder, PickedFolder } from '../../../../shared/channels/session';
import { toIpcFailure } from '../../../../shared/ipc-failure';
import { projectFolderNameError } from '../../../../shared/project-folder-name';
import { readProjectRoot } from '../files/trusted-project-root';
import { listInnerRepositories } from '../publishing/inner-repository';
import type { CheckoutServices } from './checkout-services';
import { findRepositoryAround, holdsHomeFolder } from './create-repository-here';
import { mayLookInto } from './folder-programs';
import { findFormerPlace } from './former-place';
import { ACCESS_CHANGED } from './project-git';
import type { ProjectOrigins } from './project-origins';
import { newProjectFolder } from './projects-folder';

const CANCELED: PickedFolder = { success: false, canceled: true, path: null };

/** Entries that an "empty" folder may contain: a git repository, and files that the system creates. */
const IGNORED_ENTRIES = ['.git', '.DS_Store', '.localized'];

export const isEmptyFolder = (folder: string): Promise<boolean> =>
  readdir(folder).then(
    (names) => names.every((name) => IGNORED_ENTRIES.includes(name)),
    () => false,
  );

function resolveKnownFolder(
  known: KnownFolder,
  homeFolder: string,
  origins: ProjectOrigins,
): string {
  if ('around' in known) {
    const picked = origins.chosenRoot(known.around);
    if (!picked) throw new Error('Choose the folder again.');
    return getCheckoutRoot(picked.path);
  }
  const error = projectFolderNameError(known.projectName, process.platform);
  if (error) throw new Error(error);
  return newProjectFolder(homeFolder, known.projectName);
}

/** Returns the project folder if `folder` is a chat's worktree, or else `folder` itself. */
function projectOf(folder: string): string {
  const project = isChatWorktree(folder) && getProjectFolderOfWorktree(folder);
  return project && isFolder(project) ? project : folder;
}

const isBareRepository = (folder: string): boolean =>
  ['HEAD', 'objects', 'refs'].every((name) => existsSync(join(folder, name)));

/** Lets the user choose a folder to open as a project. If the folder has a git repository, it becomes trusted. */
export async function pickProjectFolder(
  services: CheckoutServices,
  origins: ProjectOrigins,
  knownFolder?: KnownFolder,
): Promise<PickedFolder> {
  const { dialogs, getMainWindow, getCheckoutLinkAuth, homeFolder, roots } = services;
  const generation = roots.registry.generation();
  const isCurrent = createFence(roots.registry.generation, () => getCheckoutLinkAuth()?.accountId);
  const window = getMainWindow();
  if (!window) return CANCELED;
  try {
    const chosen = knownFolder
      ? resolveKnownFolder(knownFolder, homeFolder, origins)
      : await dialogs.chooseFolder(
          { title: 'Select Project Folder', allowsNewFolder: true },
          window,
        );
    if (!chosen) return CANCELED;
    const path = projectOf(chosen);
    const root = readProjectRoot(path);
    if (!root) throw new Error('The selected folder is no longer available. Choose it again.');
    if (!isFolder(root.path)) throw new Error('This is a file. Choose the folder of a project.');
    if (!(await mayLookInto(root.path, services, origins))) return CANCELED;
    origins.notePicked(root);
    const hasGit = await hasImportableGitRepository(root.path);
    if (!hasGit && isBareRepository(root.path)) {
      throw new Error('This Git repository has no files to work on. Clone it, and open the clone.');
    }
    if (!isCurrent()) throw new Error(ACCESS_CHANGED);
    if (hasGit) {
      const isTrusted =
        (await roots.remember(path, { generation, approval: { root, isCurrent } })) &&
        (await roots.authorize(root.path, generation)) &&
        isCurrent();
      if (!isTrusted) throw new Error('Project path is not authorized.');
    }
    return {
      success: true,
      canceled: false,
      path,
      realPath: root.path,
      hasGit,
      isEmpty: await isEmptyFolder(root.path),
      isHome: holdsHomeFolder(root.path, homeFolder),
      formerPlace: await findFormerPlace(root.path),
      repositoryAround: hasGit ? null : await findRepositoryAround(root.path),
      repositoriesInside: hasGit ? [] : await listInnerRepositories(root.path),
    };
  } catch (error) {
    const failure = toIpcFailure(error, 'Failed to prepare project folder');
    return { ...failure, canceled: false, path: null };
  }
}
