import { randomUUID } from 'node:crypto';
import { rename, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { succeeds } from '../../../../../base/common/succeeds';
import {
  canDeleteSubmodule,
  findGitFolder,
  hasGitCommandSucceeded,
  listRemovedSubmodules,
  runGit,
} from '../../../../../base/node/git';
import { removeTree } from '../../../../../base/node/remove-tree';

/**
 * Fast-forwards a checkout, and deletes the submodules that the new commit has removed. Git would keep their files,
 * which would then look like a new repository, or prevent other files from taking their place.
 */
export async function leavingFormerSubmodules(
  root: string,
  commit: string,
  moveForward: () => Promise<unknown>,
): Promise<void> {
  const movedAway: { folder: string; place: string }[] = [];
  // Removes nothing if the checkout already contains the commit.
  const isBehind = hasGitCommandSucceeded(
    runGit(['merge-base', '--is-ancestor', 'HEAD', commit], root),
  );
  const former = (await isBehind) ? await listRemovedSubmodules(root, 'HEAD', commit) : [];
  try {
    for (const name of former) {
      if (!(await canDeleteSubmodule(root, name).catch(() => false))) continue;
      const folder = join(root, name);
      const place = join(findGitFolder(root) ?? root, `former-submodule-${randomUUID()}`);
      // Keeps the submodule if it can't be moved, because git's own folder is on another disk.
      if (await succeeds(rename(folder, place))) movedAway.push({ folder, place });
    }
    await moveForward();
  } catch (error) {
    for (const { folder, place } of movedAway) {
      // Git may have created an empty folder where the submodule was.
      await rmdir(folder).catch(() => {});
      await rename(place, folder).catch((reason) =>
        console.warn(`The files of ${folder} are in ${place} now:`, reason),
      );
    }
    throw error;
  }
  for (const { place } of movedAway) {
    await removeTree(place).catch((reason) => console.warn(`${place} has stayed:`, reason));
  }
}
