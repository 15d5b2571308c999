import { basename } from 'node:path';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { hasGitCommandSucceeded, runGit } from '../../../../../base/node/git';
import { waitUntilIndexIsUnlocked } from '../workspace/worktrees/copy-checkout-state';
import { findPullRequestRemote, freshlyFetchedTrunkCommit } from './merge-remote';
import { listBranchesToPull, markBranchAsUpToDate } from './pending-updates';
import { describeProjectFolderUpdate, updateProjectFolder } from './update-project-folder';

/**
 * Returns whether the git host has commits of this branch that the project folder lacks. Returns null if the host can't
 * be reached.
 */
async function hasNewCommits(projectFolder: string, branch: string): Promise<boolean | null> {
  try {
    const remote = await findPullRequestRemote(projectFolder);
    const remoteCommit = await freshlyFetchedTrunkCommit(projectFolder, remote, branch);
    const isAncestor = ['merge-base', '--is-ancestor', remoteCommit, `refs/heads/${branch}`];
    return !(await hasGitCommandSucceeded(runGit(isAncestor, projectFolder)));
  } catch {
    return null;
  }
}

/**
 * Pulls commits that were merged on the git host but are still missing in the project folder, for example because the
 * application was closed right after the merge. Never throws. If a branch can't be fetched, it is tried again later.
 */
export async function pullMergedCommits(
  projectFolder: string,
  notifyUser: (message: string) => void,
): Promise<void> {
  const pending = await listBranchesToPull(projectFolder).catch((error) => {
    console.warn(
      `Could not check whether ${projectFolder} is missing any merged commits:`,
      getErrorMessage(error),
    );
    return [];
  });
  // Waits for git commands that are still running from the application's last session. Until they have finished, an
  // interrupted merge can't be detected.
  if (pending.length > 0) await waitUntilIndexIsUnlocked(projectFolder).catch(() => {});
  for (const branch of pending) {
    const hasMergedCommits = await hasNewCommits(projectFolder, branch);
    // If nothing was merged, for example because the git host has refused the merge, the project folder needn't be
    // updated.
    if (hasMergedCommits === false) {
      await markBranchAsUpToDate(projectFolder, branch);
      continue;
    }
    const update = await updateProjectFolder(projectFolder, branch);
    // Informs the user only if the update has failed, or has replaced files with uncommitted changes.
    if (update.isUpdated && update.replaced.length === 0) continue;
    // `hasMergedCommits` is null if the git host could not be reached.
    const verb = hasMergedCommits ? 'were' : 'may have been';
    const mergeMessage = `Changes ${verb} merged into ${branch} in ${basename(projectFolder)}.`;
    notifyUser(describeProjectFolderUpdate(mergeMessage, update));
  }
}
