import { isChatWorktree } from '../../../../../../base/node/git';
import { detectDefaultBranch } from '../default-branch';
import type { Checkout } from './checkout';
import { WORKTREE_BRANCH_PREFIX } from './worktree-names';

/**
 * Returns whether a conversation may change files in a checkout. The user's own folder is never changed: it may have
 * uncommitted changes, and the user may switch its branch while agents work. In its own worktree, a conversation may
 * use any branch that its agent creates, but not the default branch.
 */
export async function isCodingPlace({ path, branch }: Checkout): Promise<boolean> {
  if (!isChatWorktree(path)) return false;
  const isOwnBranch = branch === 'HEAD' || branch.startsWith(WORKTREE_BRANCH_PREFIX);
  return isOwnBranch || branch !== (await detectDefaultBranch(path));
}
