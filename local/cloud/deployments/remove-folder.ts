import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { deleteFileOrFolder } from '../../../base/node/remove-tree';

/** Deletes a folder. If that fails, for example because an app has locked a file in it, only logs the error. */
export const tryRemoveFolder = (folder: string): Promise<void> =>
  deleteFileOrFolder(folder).catch((error) =>
    console.error('[deployments] a folder could not be removed', error),
  );

/** Deletes the folders of deleted projects. `parentFolder` contains one folder for each project. */
export async function removeFoldersOfDeletedProjects(
  parentFolder: string,
  projectExists: (projectId: string) => boolean,
): Promise<void> {
  for (const id of await readdir(parentFolder).catch(() => [])) {
    if (!projectExists(id)) await tryRemoveFolder(join(parentFolder, id));
  }
}
