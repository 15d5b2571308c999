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
export async function fastForwardAndRemoveSubmodules(
  root: string,
  commit: string,
  moveForward: () => Promise<unknown>,
): Promise<void> {
  const movedAway: { folder: string; place: string }[] = [];
  // If the checkout already contains the commit, no submodules are removed.
  const isBehind = hasGitCommandSucceeded(
    runGit(['merge-base', '--is-ancestor', 'HEAD', commit], root),
  );
  const former = (await isBehind) ? await listRemovedSubmodules(root, 'HEAD', commit) : [];
  try {
    for (const name of former) {
      if (!(await canDeleteSubmodule(root, name).catch(() => false))) continue;
      const folder = join(root, name);
      const temporaryPath = join(findGitFolder(root) ?? root, `former-submodule-${randomUUID()}`);
      // If git's own folder is on another disk, the submodule can't be moved, and stays where it is.
      if (await succeeds(rename(folder, temporaryPath)))
        movedAway.push({ folder, place: temporaryPath });
    }
    await moveForward();
  } catch (error) {
    for (const { folder, place } of movedAway) {
      // Deletes the empty folder that git may have created in place of the submodule.
      await rmdir(folder).catch(() => {});
      await rename(place, folder).catch((reason) =>
        console.warn(`The files of ${folder} are in ${place} now:`, reason),
      );
    }
    throw error;
  }
  for (const { place } of movedAway) {
    await removeTree(place).catch((reason) =>
      console.warn(`${place} could not be deleted:`, reason),
    );
  }
}
