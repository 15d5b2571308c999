import { basename } from 'node:path';
import { messageOf } from '../../../../../base/common/message-of';
import { readDueUpdates } from './due-updates';
import { tellOfMerge, updateProjectFolder } from './update-project-folder';

/**
 * Brings to a project's own folder what was merged before the application ended, and what could not be
 * fetched then. It never fails: what can't be fetched now is tried again.
 */
export async function followDueMerges(
  projectFolder: string,
  tellUser: (message: string) => void,
): Promise<void> {
  const due = await readDueUpdates(projectFolder).catch((error) => {
    console.warn(`What ${projectFolder} has to follow could not be read:`, messageOf(error));
    return [];
  });
  for (const branch of due) {
    const update = await updateProjectFolder(projectFolder, branch);
    const merged = `Work was merged into ${branch} of ${basename(projectFolder)}.`;
    if (!update.isUpdated || update.replaced) tellUser(tellOfMerge(merged, update));
  }
}
