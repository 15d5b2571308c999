import { type BoundWorktree, bindWorktree, type ConversationBinding } from './bind-worktree';
import { createOrRepairWorktree, type WorktreeServices } from './create-worktree';

export interface WorktreeActivation {
  /** The checkout next to which the worktree is created. */
  projectPath: string;
  /**
   * The branch with which the work is compared. Defaults to the branch from which the worktree starts, or the default
   * branch.
   */
  trunk?: string;
  /** The folder whose commit and uncommitted changes the new worktree takes over. */
  carryFrom: string;
  /** The commit from which the worktree starts, regardless of what `carryFrom` has checked out. */
  fixedStartPoint?: string;
  /** Leaves the uncommitted changes behind. */
  noCopy?: boolean;
}

/** Moves a conversation to a new worktree that starts with the files with which it has worked so far. */
export async function activateConversationWorktree(
  { projectPath, trunk, carryFrom, fixedStartPoint, noCopy }: WorktreeActivation,
  services: WorktreeServices & ConversationBinding,
): Promise<BoundWorktree> {
  const request = { originalProjectPath: projectPath, baseBranch: trunk, createBranch: true };
  const startingState = fixedStartPoint ? { startPoint: fixedStartPoint } : { carryFrom, noCopy };
  const creation = await createOrRepairWorktree({ ...request, ...startingState }, services);
  if (!creation.success) throw new Error(creation.error);
  return bindWorktree(creation, services);
}
