import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { gitFolderOf, indexLockOf } from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';
import { findCheckout } from '../workspace/worktrees/checkout';

const fileIn = (projectFolder: string): string | null => {
  const gitFolder = gitFolderOf(projectFolder);
  return gitFolder && join(gitFolder, 'vostrel-due-updates');
};

/** The branches into which something was merged, or was about to be, that the folder may not have yet. */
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
 * Before a merge: whatever ends the application, the project's own folder is to follow it. The checkout
 * may be any of the project's. The merge itself never fails for it.
 */
export async function noteDueUpdate(checkout: string, branch: string): Promise<void> {
  try {
    const { repoRoot } = await findCheckout(checkout, checkout);
    const due = await readDueUpdates(repoRoot);
    if (branch && !due.includes(branch)) await write(repoRoot, [...due, branch]);
  } catch (error) {
    console.warn(`A merge into ${branch} could not be noted for the project's folder:`, error);
  }
}

/**
 * The folder has followed, or its user is told why not. While git changes it, nothing is settled. What
 * can't be settled is looked at once more, and is no failure.
 */
export async function settleDueUpdate(projectFolder: string, branch: string): Promise<void> {
  if (existsSync(indexLockOf(projectFolder))) return;
  try {
    const due = await readDueUpdates(projectFolder);
    const others = due.filter((other) => other !== branch);
    if (others.length < due.length) await write(projectFolder, others);
  } catch (error) {
    console.warn(`What ${projectFolder} has followed of ${branch} could not be noted:`, error);
  }
}
