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
 * Git never removes the files of a submodule that is none any more: they would pass for a repository that
 * nobody has added, or keep away what is to come in their place.
 */
export async function leavingFormerSubmodules(
  root: string,
  commit: string,
  moveForward: () => Promise<unknown>,
): Promise<void> {
  const aside: { folder: string; place: string }[] = [];
  // What the checkout has beyond that commit stays.
  const isBehind = isConfirmedByGit(runGit(['merge-base', '--is-ancestor', 'HEAD', commit], root));
  const former = (await isBehind) ? await listRemovedSubmodules(root, 'HEAD', commit) : [];
  try {
    for (const name of former) {
      if (!(await canDeleteSubmodule(root, name).catch(() => false))) continue;
      const folder = join(root, name);
      const place = join(gitFolderOf(root) ?? root, `former-submodule-${randomUUID()}`);
      // It stays where git's own folder is on another disk.
      if (await succeeds(rename(folder, place))) aside.push({ folder, place });
    }
    await moveForward();
  } catch (error) {
    for (const { folder, place } of aside) {
      // Git may have made an empty one.
      await rmdir(folder).catch(() => {});
      await rename(place, folder).catch((reason) =>
        console.warn(`The files of ${folder} are in ${place} now:`, reason),
      );
    }
    throw error;
  }
  for (const { place } of aside) {
    await removeTree(place).catch((reason) => console.warn(`${place} has stayed:`, reason));
  }
}
