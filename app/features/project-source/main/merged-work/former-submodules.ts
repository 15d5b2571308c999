import { randomUUID } from 'node:crypto';
import { rename, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { succeeds } from '../../../../../base/common/succeeds';
import {
  canDeleteSubmoduleWithoutLosingWork,
  findGitFolder,
  hasGitCommandSucceeded,
  listRemovedSubmodules,
  runGit,
} from '../../../../../base/node/git';
import { deleteFileOrFolder } from '../../../../../base/node/remove-tree';

interface MovedSubmodule {
  folder: string;
  temporaryPath: string;
}

/** Moves a submodule into git's own folder, so that it can be restored. Returns null if it can't be moved safely. */
async function moveSubmoduleAway(root: string, name: string): Promise<MovedSubmodule | null> {
  const canDelete = await canDeleteSubmoduleWithoutLosingWork(root, name).catch(() => false);
  if (!canDelete) return null;
  const folder = join(root, name);
  const temporaryPath = join(findGitFolder(root) ?? root, `former-submodule-${randomUUID()}`);
  const isMoved = await succeeds(rename(folder, temporaryPath));
  return isMoved ? { folder, temporaryPath } : null;
}

async function moveSubmoduleBack({ folder, temporaryPath }: MovedSubmodule): Promise<void> {
  // Deletes the empty folder that git may have created in place of the submodule.
  await rmdir(folder).catch(() => {});
  await rename(temporaryPath, folder).catch((error) =>
    console.warn(`The files of ${folder} are in ${temporaryPath} now:`, error),
  );
}

/**
 * Fast-forwards a checkout, and deletes the submodules that the new commit has removed. Git would keep the submodules'
 * files. These files could look like a new repository, or block new files at the same paths.
 */
export async function fastForwardAndDeleteRemovedSubmodules(
  root: string,
  commit: string,
  fastForward: () => Promise<unknown>,
): Promise<void> {
  const isBehind = await hasGitCommandSucceeded(
    runGit(['merge-base', '--is-ancestor', 'HEAD', commit], root),
  );
  const removedSubmodules = isBehind ? await listRemovedSubmodules(root, 'HEAD', commit) : [];
  const movedAway: MovedSubmodule[] = [];
  try {
    for (const name of removedSubmodules) {
      const moved = await moveSubmoduleAway(root, name);
      if (moved) movedAway.push(moved);
    }
    await fastForward();
  } catch (error) {
    for (const submodule of movedAway) await moveSubmoduleBack(submodule);
    throw error;
  }
  for (const { temporaryPath } of movedAway) {
    await deleteFileOrFolder(temporaryPath).catch((error) =>
      console.warn(`${temporaryPath} could not be deleted:`, error),
    );
  }
}
