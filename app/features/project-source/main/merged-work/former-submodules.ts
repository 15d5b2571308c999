import { randomUUID } from 'node:crypto';
import { rename, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { succeeds } from '../../../../../base/common/succeeds';
import {
  canDeleteSubmodule,
  gitFolderOf,
  isConfirmedByGit,
  listRemovedSubmodules,
  runGit,
} from '../../../../../base/node/git';
import { removeTree } from '../../../../../base/node/remove-tree';

/**
 * Moves a checkout forward, and deletes the submodules that the new commit no longer has. Git always keeps their files,
 * which would then look like a new repository, or block the files that replace them.
 */
export async function leavingFormerSubmodules(
  root: string,
  commit: string,
  moveForward: () => Promise<unknown>,
): Promise<void> {
  const movedAway: { folder: string; place: string }[] = [];
  // If the checkout is ahead of the commit, its submodules stay.
  const isBehind = isConfirmedByGit(runGit(['merge-base', '--is-ancestor', 'HEAD', commit], root));
  const former = (await isBehind) ? await listRemovedSubmodules(root, 'HEAD', commit) : [];
  try {
    for (const name of former) {
      if (!(await canDeleteSubmodule(root, name).catch(() => false))) continue;
      const folder = join(root, name);
      const place = join(gitFolderOf(root) ?? root, `former-submodule-${randomUUID()}`);
      // If git's own folder is on another disk, this fails and the submodule stays.
      if (await succeeds(rename(folder, place))) movedAway.push({ folder, place });
    }
    await moveForward();
  } catch (error) {
    for (const { folder, place } of movedAway) {
      // Git may have created an empty folder in its place.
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
