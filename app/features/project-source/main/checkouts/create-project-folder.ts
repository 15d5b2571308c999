import { lstat, mkdir, readdir, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  findProgramsRunByGitSettings,
  hasGitEntry,
  returnOnGitError,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { CreatedProjectFolder } from '../../../../shared/channels/session';
import { toIpcFailure } from '../../../../shared/ipc-failure';
import { projectFolderNameError } from '../../../../shared/project-folder-name';
import { PROJECT_STARTERS, type ProjectStarter } from '../../../../shared/project-starter';
import { readGitPublishState } from '../publishing/publish-state';
import { resumeStarterRepository } from '../starters/starter-baseline';
import { StarterGitError } from '../starters/starter-git';
import type { CheckoutServices } from './checkout-services';
import { createStarterProject } from './create-starter-project';
import { isEmptyFolder } from './pick-project-folder';
import { initializeProjectGit } from './project-git';
import type { ProjectOrigins } from './project-origins';
import { makeProjectsFolder, newProjectFolder, refuse } from './projects-folder';

/**
 * Checks whether a folder is empty, except for an unfinished repository from an interrupted project creation. Such a
 * repository is prepared so that the creation can continue.
 */
async function hasNoContent(folder: string): Promise<boolean> {
  if (!(await lstat(folder)).isDirectory() || !(await isEmptyFolder(folder))) return false;
  const gitFolder = join(folder, '.git');
  if (!hasGitEntry(folder)) return true;
  if ((await findProgramsRunByGitSettings(folder)).length > 0) return false;
  if (!(await lstat(gitFolder)).isDirectory()) return false;
  if ((await readdir(gitFolder)).length === 0) {
    await rmdir(gitFolder);
    return true;
  }
  await resumeStarterRepository(folder);
  const { hasHead, hasChanges } = await readGitPublishState(folder);
  const [refs, remotes] = await Promise.all([
    runGit(['for-each-ref', '--format=%(refname)'], folder),
    runGit(['remote'], folder),
  ]);
  return !hasHead && !hasChanges && !refs && !remotes;
}

const canResumeProjectFolder = (folder: string): Promise<boolean> =>
  withProjectGitLock(folder, () => hasNoContent(folder)).catch(returnOnGitError(false));

/**
 * Creates the project folder, or reuses the one from an interrupted attempt. Throws "EEXIST" if another folder already
 * has this path.
 */
async function claimFolder(folder: string): Promise<{ isMade: boolean }> {
  try {
    await mkdir(folder);
    return { isMade: true };
  } catch (error) {
    const alreadyExists = (error as NodeJS.ErrnoException).code === 'EEXIST';
    if (alreadyExists && (await canResumeProjectFolder(folder))) return { isMade: false };
    throw error;
  }
}

async function createEmptyProject(
  folder: string,
  generation: number,
  { roots }: CheckoutServices,
  origins: ProjectOrigins,
): Promise<CreatedProjectFolder> {
  try {
    await makeProjectsFolder(dirname(folder));
    const { isMade } = await claimFolder(folder);
    if (isMade) origins.noteCreated(folder, generation);
    if (!(await roots.remember(folder))) throw new Error('Project path is not authorized.');
    await initializeProjectGit(folder, generation, { roots, origins, isNew: true });
    return { success: true, path: folder };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') {
      return refuse(
        'EEXIST',
        'A project with that name already exists in ~/vostrel-projects. Open the existing folder instead.',
      );
    }
    // A `StarterGitError` talks about starters, which an empty project doesn't use, so git's own error is shown.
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
): Promise<CreatedProjectFolder> {
  const generation = services.roots.registry.generation();
  const nameError = projectFolderNameError(name, process.platform);
  if (nameError) return refuse('invalid_name', nameError);
  const chosen = starter ?? 'scratch';
  if (!isStarter(chosen)) return refuse('invalid_starter', 'Choose a supported project starter.');
  const folder = newProjectFolder(services.homeFolder, String(name));
  return chosen === 'scratch'
    ? createEmptyProject(folder, generation, services, origins)
    : createStarterProject(chosen, folder, generation, services, origins);
}
