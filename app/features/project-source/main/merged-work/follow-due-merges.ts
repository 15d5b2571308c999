import { basename } from 'node:path';
import { messageOf } from '../../../../../base/common/message-of';
import { hasGitCommandSucceeded, runGit } from '../../../../../base/node/git';
import { waitForGit } from '../workspace/worktrees/take-over-state';
import { readDueUpdates, settleDueUpdate } from './due-updates';
import { findMergeRemote, freshlyFetchedTrunkCommit } from './merge-remote';
import { tellOfMerge, updateProjectFolder } from './update-project-folder';

/**
 * Returns whether the branch has commits on the git host that are missing here. There are none if the host has refused
 * the merge. Returns null if the host can't be reached.
 */
async function hasNewCommits(projectFolder: string, branch: string): Promise<boolean | null> {
  try {
    const remote = await findMergeRemote(projectFolder);
    const remoteCommit = await freshlyFetchedTrunkCommit(projectFolder, remote, branch);
    const known = ['merge-base', '--is-ancestor', remoteCommit, `refs/heads/${branch}`];
    return !(await hasGitCommandSucceeded(runGit(known, projectFolder)));
  } catch {
    return null;
  }
}

/**
 * Updates the project folder with commits that were merged, but not pulled, for example because the application was
 * closed. Never fails: branches that can't be fetched are tried again later.
 */
export async function followDueMerges(
  projectFolder: string,
  tellUser: (message: string) => void,
): Promise<void> {
  const pending = await readDueUpdates(projectFolder).catch((error) => {
    console.warn(`What ${projectFolder} has to follow could not be read:`, messageOf(error));
    return [];
  });
  // Waits for git commands that are still running from an earlier session. Files of an interrupted merge can be
  // recognized only after that.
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
