import { lstat, mkdir, readdir, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  findProgramsRunByGitSettings,
  hasGitEntry,
  returnOnGitError,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { ProjectFolderResult } from '../../../../shared/channels/session';
import { toIpcFailure } from '../../../../shared/ipc-failure';
import { projectFolderNameError } from '../../../../shared/project-folder-name';
import { PROJECT_STARTERS, type ProjectStarter } from '../../../../shared/project-starter';
import { readGitPublishState } from '../publishing/publish-state';
import { finishInterruptedRepositoryCreation } from '../starters/starter-baseline';
import { StarterGitError } from '../starters/starter-git';
import type { CheckoutServices } from './checkout-services';
import { createStarterProject } from './create-starter-project';
import { isEmptyFolder } from './pick-project-folder';
import { initializeProjectGit } from './project-git';
import type { ProjectOrigins } from './project-origins';
import {
  createProjectsFolder,
  getNewProjectPath,
  toFolderCreationFailure,
} from './projects-folder';

/** Checks whether a repository has no commits, changes, refs or remotes. */
async function isUnusedRepository(folder: string): Promise<boolean> {
  const { hasHead, hasChanges } = await readGitPublishState(folder);
  const [refs, remotes] = await Promise.all([
    runGit(['for-each-ref', '--format=%(refname)'], folder),
    runGit(['remote'], folder),
  ]);
  return !hasHead && !hasChanges && !refs && !remotes;
}

/**
 * Prepares a folder from an interrupted project creation, so that the creation can continue. Returns false if the
 * folder contains anything other than an unfinished repository.
 */
async function prepareInterruptedProject(folder: string): Promise<boolean> {
  const isFolder = (await lstat(folder)).isDirectory();
  if (!isFolder || !(await isEmptyFolder(folder))) return false;
  // The folder may still contain `.git`, which `isEmptyFolder` ignores.
  if (!hasGitEntry(folder)) return true;

  // Must happen before any git command runs in this folder, because git would start the programs in the repository's
  // settings.
  const configuredPrograms = await findProgramsRunByGitSettings(folder);
  if (configuredPrograms.length > 0) return false;

  const gitFolder = join(folder, '.git');
  // In a worktree or submodule, `.git` is a file.
  const isGitFolder = (await lstat(gitFolder)).isDirectory();
  if (!isGitFolder) return false;
  const gitFiles = await readdir(gitFolder);
  if (gitFiles.length === 0) {
    await rmdir(gitFolder);
    return true;
  }
  await finishInterruptedRepositoryCreation(folder);
  return isUnusedRepository(folder);
}

const canResumeProjectFolder = (folder: string): Promise<boolean> =>
  withProjectGitLock(folder, () => prepareInterruptedProject(folder)).catch(
    returnOnGitError(false),
  );

/**
 * Creates the project folder, or reuses the one from an interrupted attempt. Throws "EEXIST" if another folder already
 * has this path.
 */
async function claimFolder(folder: string): Promise<{ isNew: boolean }> {
  try {
    await mkdir(folder);
    return { isNew: true };
  } catch (error) {
    const alreadyExists = (error as NodeJS.ErrnoException).code === 'EEXIST';
    if (alreadyExists && (await canResumeProjectFolder(folder))) return { isNew: false };
    throw error;
  }
}

/** Creates a project folder with an empty git repository, or completes one from an interrupted attempt. */
async function createEmptyProject(
  folder: string,
  generation: number,
  { roots }: CheckoutServices,
  origins: ProjectOrigins,
): Promise<ProjectFolderResult> {
  try {
    await createProjectsFolder(dirname(folder));
    const { isNew: isNewFolder } = await claimFolder(folder);
    if (isNewFolder) origins.noteCreated(folder, generation);
    if (!(await roots.remember(folder))) throw new Error('Project path is not authorized.');
    // Treat the project as new, even if an interrupted attempt left its folder behind.
    await initializeProjectGit(folder, generation, { roots, origins, isNew: true });
    return { success: true, path: folder };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') {
      return toFolderCreationFailure(
        'EEXIST',
        'A project with that name already exists in ~/vostrel-projects. Open the existing folder instead.',
      );
    }
    // Returns git's original error, because the message of a `StarterGitError` mentions a project template, and this
    // project was created without one.
    const cause = error instanceof StarterGitError ? error.cause : error;
    return { ...toIpcFailure(cause, 'Failed to create project folder'), path: null };
  }
}

const isStarter = (value: unknown): value is ProjectStarter =>
  PROJECT_STARTERS.some((starter) => starter === value);

/** Creates the folder of a new project with a git repository: empty, or with a starter's files. */
export async function createProjectFolder(
  name: unknown,
  starter: unknown,
  services: CheckoutServices,
  origins: ProjectOrigins,
): Promise<ProjectFolderResult> {
  // This number increases whenever project access changes. If it increases while the folder is being created, the
  // creation fails.
  const generation = services.roots.registry.generation();
  const nameError = projectFolderNameError(name, process.platform);
  if (nameError) return toFolderCreationFailure('invalid_name', nameError);
  const chosen = starter ?? 'scratch';
  if (!isStarter(chosen))
    return toFolderCreationFailure('invalid_starter', 'Choose a supported project starter.');
  const folder = getNewProjectPath(services.homeFolder, String(name));
  return chosen === 'scratch'
    ? createEmptyProject(folder, generation, services, origins)
    : createStarterProject(chosen, folder, generation, services, origins);
}
