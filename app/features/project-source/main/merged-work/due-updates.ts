import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { findGitFolder, getIndexLockPath } from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';
import { findCheckout } from '../workspace/worktrees/checkout';

const fileIn = (projectFolder: string): string | null => {
  const gitFolder = findGitFolder(projectFolder);
  return gitFolder && join(gitFolder, 'vostrel-due-updates');
};

/**
 * Lists the branches for which the project folder has to be updated, because commits were merged into them, or were
 * about to be.
 */
export async function readDueUpdates(projectFolder: string): Promise<string[]> {
  const file = fileIn(projectFolder);
  const text = file && (await readFileIfPresent(file));
  return text ? text.split('\n').filter(Boolean) : [];
}

async function write(projectFolder: string, branches: readonly string[]): Promise<void> {
  const file = fileIn(projectFolder);
  if (!file) return;
  if (branches.length === 0) await rm(file, { force: true });
  else await writeFileAtomically(file, `${branches.join('\n')}\n`, 0o600);
}

/**
 * Records before a merge that the project folder has to be updated, in case the application ends first. `checkout` can
 * be any checkout of the project. A failure is only logged, because it must not prevent the merge.
 */
export async function noteDueUpdate(checkout: string, branch: string): Promise<void> {
  try {
    const { repoRoot } = await findCheckout(checkout, checkout);
    const pending = await readDueUpdates(repoRoot);
    if (branch && !pending.includes(branch)) await write(repoRoot, [...pending, branch]);
  } catch (error) {
    console.warn(`A merge into ${branch} could not be noted for the project's folder:`, error);
  }
}

/**
 * Removes the record of an update after the project folder was updated, or after the user was told why it wasn't. Keeps
 * it while git is changing the folder. A failure is only logged, because it merely leads to another attempt.
 */
export async function settleDueUpdate(projectFolder: string, branch: string): Promise<void> {
  if (existsSync(getIndexLockPath(projectFolder))) return;
  try {
    const pending = await readDueUpdates(projectFolder);
    const others = pending.filter((other) => other !== branch);
    if (others.length < pending.length) await write(projectFolder, others);
  } catch (error) {
    console.warn(`What ${projectFolder} has followed of ${branch} could not be noted:`, error);
  }
}
