import { basename } from 'node:path';
import { messageOf } from '../../../../../base/common/message-of';
import { isConfirmedByGit, runGit } from '../../../../../base/node/git';
import { waitForGit } from '../workspace/worktrees/take-over-state';
import { readDueUpdates, settleDueUpdate } from './due-updates';
import { findMergeRemote, freshlyFetchedTrunkCommit } from './merge-remote';
import { tellOfMerge, updateProjectFolder } from './update-project-folder';

/**
 * Returns whether the host's branch has commits that are missing here. It has none if the host has refused the recorded
 * merge. Returns null if the host can't be reached.
 */
async function hasNewCommits(projectFolder: string, branch: string): Promise<boolean | null> {
  try {
    const remote = await findMergeRemote(projectFolder);
    const remoteCommit = await freshlyFetchedTrunkCommit(projectFolder, remote, branch);
    const known = ['merge-base', '--is-ancestor', remoteCommit, `refs/heads/${branch}`];
    return !(await isConfirmedByGit(runGit(known, projectFolder)));
  } catch {
    return null;
  }
}

/**
 * Updates the project folder with work that was merged before the application ended, or that couldn't be fetched at the
 * time. Never fails: what can't be fetched now is tried again later.
 */
export async function followDueMerges(
  projectFolder: string,
  tellUser: (message: string) => void,
): Promise<void> {
  const pending = await readDueUpdates(projectFolder).catch((error) => {
    console.warn(`What ${projectFolder} has to follow could not be read:`, messageOf(error));
    return [];
  });
  // Merged files may come from a git process that was killed. This can only be determined after older git processes
  // have ended.
  if (pending.length > 0) await waitForGit(projectFolder).catch(() => {});
  for (const branch of pending) {
    const isMerged = await hasNewCommits(projectFolder, branch);
    if (isMerged === false) {
      await settleDueUpdate(projectFolder, branch);
      continue;
    }
    const update = await updateProjectFolder(projectFolder, branch);
    const how = isMerged ? 'was' : 'may have been';
    const merged = `Work ${how} merged into ${branch} of ${basename(projectFolder)}.`;
    if (!update.isUpdated || update.replaced) tellUser(tellOfMerge(merged, update));
  }
}
