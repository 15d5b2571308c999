import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { findGitFolder, getIndexLockPath } from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';
import { findCheckout } from '../workspace/worktrees/checkout';

/** Returns the path of the file that lists a project folder's pending updates. */
const getPendingUpdatesFile = (projectFolder: string): string | null => {
  const gitFolder = findGitFolder(projectFolder);
  return gitFolder && join(gitFolder, 'vostrel-due-updates');
};

/**
 * Lists the branches into which commits were merged, or may have been merged, since the project folder was last
 * updated.
 */
export async function listBranchesToPull(projectFolder: string): Promise<string[]> {
  const file = getPendingUpdatesFile(projectFolder);
  const text = file && (await readFileIfPresent(file));
  return text ? text.split('\n').filter(Boolean) : [];
}

async function writePendingUpdates(
  projectFolder: string,
  branches: readonly string[],
): Promise<void> {
  const file = getPendingUpdatesFile(projectFolder);
  if (!file) return;
  if (branches.length === 0) await rm(file, { force: true });
  else await writeFileAtomically(file, `${branches.join('\n')}\n`, 0o600);
}

/**
 * Before a merge, records that the project folder has to be updated afterwards. This way, the update isn't forgotten if
 * the application is closed in the meantime. `checkout` can be any checkout of the project. A failure is only logged,
 * because it must not prevent the merge.
 */
export async function recordBranchToPull(checkout: string, branchToPull: string): Promise<void> {
  try {
    const { repoRoot } = await findCheckout(checkout, checkout);
    const pending = await listBranchesToPull(repoRoot);
    if (branchToPull && !pending.includes(branchToPull))
      await writePendingUpdates(repoRoot, [...pending, branchToPull]);
  } catch (error) {
    console.warn(
      `Could not schedule a pull of the branch ${branchToPull} (checkout: ${checkout}):`,
      error,
    );
  }
}

/**
 * Records that the project folder is up to date with the branch. Records nothing while git has locked the folder, so
 * the update is retried later.
 */
export async function markBranchAsUpToDate(projectFolder: string, branch: string): Promise<void> {
  if (existsSync(getIndexLockPath(projectFolder))) return;
  try {
    const pending = await listBranchesToPull(projectFolder);
    const others = pending.filter((other) => other !== branch);
    if (others.length < pending.length) await writePendingUpdates(projectFolder, others);
  } catch (error) {
    console.warn(`Could not cancel the scheduled pull of ${branch} into ${projectFolder}:`, error);
  }
}
