/*
 * Turns a folder that the user picks, or one of two folders the window may name, into a
 * description that tells the window how it can be opened as a project. The folder is resolved,
 * confirmed and recorded in `ProjectOrigins` as the last pick, which later requests refer to. Only
 * a folder with an importable repository is then remembered and authorized; others are just
 * described. Errors come back as failures, not exceptions.
 */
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
import { readRealPathAndInode } from '../files/trusted-project-root';
import { listNestedRepositories } from '../publishing/nested-repositories';
import type { CheckoutServices } from './checkout-services';
import { askIfGitMayStartPrograms } from './confirm-folder-programs';
import { containsHomeFolder, findEnclosingRepository } from './create-repository-in-folder';
import { ACCESS_CHANGED } from './project-git';
import { findFormerProjectPath } from './project-location';
import type { ProjectOrigins } from './project-origins';
import { getNewProjectPath } from './projects-folder';

/**
 * Returned if there is no main window, if the dialog is closed, or if the user doesn't let git
 * start the folder's programs.
 */
const CANCELED: PickedFolder = { success: false, canceled: true, path: null };

/** Entries that an "empty" folder may contain: a git repository, and files that the system creates. */
const IGNORED_ENTRIES = ['.git', '.DS_Store', '.localized'];

/**
 * A folder with only `.git` counts as empty, but one with a `.gitignore` doesn't. A folder that
 * can't be read counts as not empty.
 */
export const isEmptyFolder = (folder: string): Promise<boolean> =>
  readdir(folder).then(
    (names) => names.every((name) => IGNORED_ENTRIES.includes(name)),
    () => false,
  );

/**
 * Resolves a folder path sent by the window. Accepts only two folders: the checkout that contains the folder the user
 * just picked, and the folder of a new project.
 */
function resolveKnownFolder(
  known: KnownFolder,
  homeFolder: string,
  origins: ProjectOrigins,
): string {
  // The window's path is only compared with the last pick; the checkout is then found from the
  // recorded path.
  if ('around' in known) {
    const pickedFolder = origins.getPickedRoot(known.around);
    if (!pickedFolder) throw new Error('Choose the folder again.');
    return getCheckoutRoot(pickedFolder.path);
  }
  // The name is checked before a path is built from it.
  const error = projectFolderNameError(known.projectName, process.platform);
  if (error) throw new Error(error);
  return getNewProjectPath(homeFolder, known.projectName);
}

/** Returns the project folder if `folder` is a chat's worktree. Returns any other folder unchanged. */
function findProjectFolder(folder: string): string {
  if (!isChatWorktree(folder)) return folder;
  const projectFolder = getProjectFolderOfWorktree(folder);
  // If the project folder is gone, the worktree itself is opened.
  return projectFolder && isFolder(projectFolder) ? projectFolder : folder;
}

/**
 * An ordinary repository has these entries inside `.git`, so finding all three directly in the
 * folder indicates a bare one.
 */
const isBareRepository = (folder: string): boolean =>
  ['HEAD', 'objects', 'refs'].every((name) => existsSync(join(folder, name)));

/**
 * Lets the user choose a folder to open as a project. Adds the folder to the trusted folders if it has a git
 * repository.
 */
export async function letUserChooseProjectFolder(
  services: CheckoutServices,
  origins: ProjectOrigins,
  knownFolder?: KnownFolder,
): Promise<PickedFolder> {
  const { dialogs, getMainWindow, getCheckoutLinkAuth, homeFolder, roots } = services;
  // Read before the dialog opens, so that a change of the registry while the user is choosing is
  // noticed.
  const generation = roots.registry.generation();
  // Covers both the registry's generation and the signed-in account. It is called again after the
  // slow steps below.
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
    // `path` may still contain symbolic links, whereas `root.path` is resolved. The answer
    // contains both.
    const path = findProjectFolder(chosen);
    const root = readRealPathAndInode(path);
    if (!root) throw new Error('The selected folder is no longer available. Choose it again.');
    if (!isFolder(root.path)) throw new Error('This is a file. Choose a project folder instead.');
    const isAllowed = await askIfGitMayStartPrograms(root.path, services, origins);
    if (!isAllowed) return CANCELED;
    // Recorded before the repository checks, so a folder without git can still be named through
    // `around` or linked afterwards.
    origins.recordPickedFolder(root);
    const hasGit = await hasImportableGitRepository(root.path);
    if (!hasGit && isBareRepository(root.path)) {
      throw new Error(
        'This is a bare Git repository, which has no working files. Clone it, then open the clone.',
      );
    }
    if (!isCurrent()) throw new Error(ACCESS_CHANGED);
    if (hasGit) {
      const approval = { root, isCurrent };
      // Both steps get the generation from the start, and authorization is tried only if the
      // folder was remembered.
      const isRemembered = await roots.remember(path, { generation, approval });
      const isAuthorized = isRemembered && (await roots.authorize(root.path, generation));
      if (!isAuthorized || !isCurrent()) throw new Error('Project path is not authorized.');
    }
    // The searches for surrounding and nested repositories run only for a folder without its own
    // repository.
    return {
      success: true,
      canceled: false,
      path,
      realPath: root.path,
      hasGit,
      isEmpty: await isEmptyFolder(root.path),
      isHome: containsHomeFolder(root.path, homeFolder),
      formerPlace: await findFormerProjectPath(root.path),
      repositoryAround: hasGit ? null : await findEnclosingRepository(root.path),
      repositoriesInside: hasGit ? [] : await listNestedRepositories(root.path),
    };
  } catch (error) {
    const failure = toIpcFailure(error, 'Failed to prepare project folder');
    // `canceled: false` lets the window tell a failure from a canceled choice, which has no path
    // either.
    return { ...failure, canceled: false, path: null };
  }
}
