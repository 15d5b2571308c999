import { isChatWorktree } from '../../../../../../base/node/git';
import { detectDefaultBranch } from '../default-branch';
import type { Checkout } from './checkout';
import { WORKTREE_BRANCH_PREFIX } from './worktree-names';

/**
 * Returns whether a conversation may change files in a checkout. It must not do so in the project folder, where the
 * user may have uncommitted changes or switch branches. In its own worktree, it may use any branch except the default
 * one.
 */
export async function isChatAllowedToChangeFiles({ path, branch }: Checkout): Promise<boolean> {
  if (!isChatWorktree(path)) return false;
  const isOwnBranch = branch === 'HEAD' || branch.startsWith(WORKTREE_BRANCH_PREFIX);
  return isOwnBranch || branch !== (await detectDefaultBranch(path));
}
