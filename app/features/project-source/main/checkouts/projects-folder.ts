import { join } from 'node:path';
import { makeFolder } from '../../../../../base/node/make-folder';
import type { CreatedProjectFolder } from '../../../../shared/channels/session';
import { normalizeProjectFolderName } from '../../../../shared/project-folder-name';

/** With the folder that the user can still open, if there is one. */
export const refuse = (
  code: string,
  error: string,
  path: string | null = null,
): CreatedProjectFolder => ({ success: false, code, error, path });

export const newProjectFolder = (homeFolder: string, name: string): string =>
  join(homeFolder, 'vostrel-projects', normalizeProjectFolderName(name));

/** The folder in which all new projects lie. Many home folders are open to the other users of the computer. */
export async function makeProjectsFolder(folder: string): Promise<void> {
  await makeFolder(folder, 0o700).catch((error) => {
    // A file in its place must not read as a project that is there already.
    throw error.code === 'EEXIST' ? new Error(error.message) : error;
  });
}
