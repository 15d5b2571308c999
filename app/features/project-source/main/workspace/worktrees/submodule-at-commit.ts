import { join } from 'node:path';
import { messageOf } from '../../../../../../base/common/message-of';
import { quoteForShell } from '../../../../../../base/common/quote-for-shell';
import { hasGitEntry, ifNothing, isAgreed, runGit } from '../../../../../../base/node/git';
import { removeTree } from '../../../../../../base/node/remove-tree';
import { readablePath } from '../checkpoints/checkpoint-git';
import { gitIn } from './file-versions';

const SUBMODULE_MODE = '160000';
export const isSubmodule = (version = ''): boolean => version.startsWith(`${SUBMODULE_MODE} `);

/** A chat's first change waits for it. */
const FETCH_TIMEOUT_MS = 30_000;

/** Whether a submodule has a commit, which is fetched if need be: git itself brings none with a pull. */
export async function hasCommit(submodule: string, commit: string): Promise<boolean> {
  const isThere = () => isAgreed(runGit(['cat-file', '-e', `${commit}^{commit}`], submodule));
  if (await isThere()) return true;
  const fetch = ['fetch', '--quiet', '--no-tags', '--recurse-submodules=no', 'origin'];
  // Some hosts give single commits to nobody, and others have them on no branch.
  for (const wanted of [[], [commit]]) {
    const run = runGit([...fetch, ...wanted], submodule, { timeoutMs: FETCH_TIMEOUT_MS });
    const failure = await run.then(() => '', messageOf);
    if (await isThere()) return true;
    if (failure) {
      console.warn(`${submodule} could not be fetched:`, failure);
      break;
    }
  }
  return false;
}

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
  if (hasGitEntry(folder)) {
    const place = quoteForShell(folder);
    if (!(await hasCommit(folder, commit))) {
      throw new Error(
        `The submodule ${path} can't be put back, as the commit that your project names isn't here. Run git -C ${place} fetch, then try again.`,
      );
    }
    await runGit(['checkout', '--quiet', '--detach', commit], folder).catch((error) => {
      throw new Error(
        `The submodule ${path} can't be put back: ${messageOf(error)} To do it yourself, run git -C ${place} checkout ${commit}`,
      );
    });
  }
  await git(['update-index', '--add', '--cacheinfo', `${SUBMODULE_MODE},${commit},${name}`]);
}
