import { join } from 'node:path';
import { makeFolder } from '../../../../../base/node/make-folder';
import type { ProjectFolderResult } from '../../../../shared/channels/session';
import { normalizeProjectFolderName } from '../../../../shared/project-folder-name';

/**
 * Creates the result for a project that couldn't be created. `path` is an existing folder that the user can open
 * instead, if there is one.
 */
export const toFolderCreationFailure = (
  code: string,
  error: string,
  existingPath: string | null = null,
): ProjectFolderResult => ({ success: false, code, error, path: existingPath });

export const getNewProjectPath = (homeFolder: string, name: string): string =>
  join(homeFolder, 'vostrel-projects', normalizeProjectFolderName(name));

/**
 * Creates the folder that contains all new projects. Only the user can open it, because home folders are often readable
 * by other users of the computer.
 */
export async function createProjectsFolder(folder: string): Promise<void> {
  await makeFolder(folder, 0o700).catch((error) => {
    // Removes the code "EEXIST", which callers would take for an existing project. Here it only means that a file has
    // this name.
    throw error.code === 'EEXIST' ? new Error(error.message) : error;
  });
}
