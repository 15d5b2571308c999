import { isChatWorktree } from '../../../../../../base/node/git';
import { detectDefaultBranch } from '../default-branch';
import type { Checkout } from './checkout';
import { WORKTREE_BRANCH_PREFIX } from './worktree-names';

/**
 * Whether a conversation may change files where it is. The user's own folder is left alone on every branch:
 * files lie open there, and he switches it while agents work. In its own worktree a conversation stays
 * with whatever branch its agent makes, but never changes the default one.
 */
export async function isCodingPlace({ path, branch }: Checkout): Promise<boolean> {
  if (!isChatWorktree(path)) return false;
  const isOwnBranch = branch === 'HEAD' || branch.startsWith(WORKTREE_BRANCH_PREFIX);
  return isOwnBranch || branch !== (await detectDefaultBranch(path));
}
