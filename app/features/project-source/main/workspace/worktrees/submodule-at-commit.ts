import { join } from 'node:path';
import { checkOutSubmodule, hasGitEntry, ifNothing, runGit } from '../../../../../../base/node/git';
import { removeTree } from '../../../../../../base/node/remove-tree';
import { readablePath } from '../checkpoints/checkpoint-git';
import { gitIn } from './file-versions';

const SUBMODULE_MODE = '160000';
export const isSubmodule = (version = ''): boolean => version.startsWith(`${SUBMODULE_MODE} `);

/** Puts a submodule back to the commit that its project names; one that this doesn't know goes. */
export async function putSubmoduleBack(worktree: string, name: string): Promise<void> {
  const path = readablePath(name);
  const folder = join(worktree, path);
  const git = gitIn(worktree);
  const commit = await runGit(['rev-parse', '--verify', '--quiet', `HEAD:${path}`], worktree).catch(
    ifNothing(''),
  );
  if (!commit) {
    await removeTree(folder);
    await git(['update-index', '--force-remove', '-z', '--stdin'], [name]);
    return;
  }
  if (hasGitEntry(folder)) await checkOutSubmodule(worktree, path, commit);
  await git(['update-index', '--add', '--cacheinfo', `${SUBMODULE_MODE},${commit},${name}`]);
}
