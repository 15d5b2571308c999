import { basename } from 'node:path';
import { messageOf } from '../../../../../base/common/message-of';
import { isConfirmedByGit, runGit } from '../../../../../base/node/git';
import { waitForGit } from '../workspace/worktrees/take-over-state';
import { readDueUpdates, settleDueUpdate } from './due-updates';
import { findMergeRemote, freshlyFetchedTrunkCommit } from './merge-remote';
import { tellOfMerge, updateProjectFolder } from './update-project-folder';

/** A merge that was noted may have been refused. Null where the host can't be asked. */
async function hasComeToBranch(projectFolder: string, branch: string): Promise<boolean | null> {
  try {
    const remote = await findMergeRemote(projectFolder);
    const there = await freshlyFetchedTrunkCommit(projectFolder, remote, branch);
    const known = ['merge-base', '--is-ancestor', there, `refs/heads/${branch}`];
    return !(await isConfirmedByGit(runGit(known, projectFolder)));
  } catch {
    return null;
  }
}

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
  // It may be a dead one that wrote the merged files, which nobody can tell while older gits run.
  if (due.length > 0) await waitForGit(projectFolder).catch(() => {});
  for (const branch of due) {
    const hasCome = await hasComeToBranch(projectFolder, branch);
    if (hasCome === false) {
      await settleDueUpdate(projectFolder, branch);
      continue;
    }
    const update = await updateProjectFolder(projectFolder, branch);
    const how = hasCome ? 'was' : 'may have been';
    const merged = `Work ${how} merged into ${branch} of ${basename(projectFolder)}.`;
    if (!update.isUpdated || update.replaced) tellUser(tellOfMerge(merged, update));
  }
}
