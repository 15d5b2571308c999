import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removeTree } from '../../../base/node/remove-tree';

/** An app may have locked what lies in it: then it stays, and keeps nothing else from going on. */
export const tryRemoveFolder = (folder: string): Promise<void> =>
  removeTree(folder).catch((error) =>
    console.error('[deployments] a folder could not be removed', error),
  );

/** Where each project has a folder: removes those of projects that are no more. */
export async function removeFoldersOfDeletedProjects(
  place: string,
  isKnown: (projectId: string) => boolean,
): Promise<void> {
  for (const id of await readdir(place).catch(() => [])) {
    if (!isKnown(id)) await tryRemoveFolder(join(place, id));
  }
}
