import {
  type AssignedWorktree,
  assignWorktreeToConversation,
  type WorktreeAssignmentStore,
} from './bind-worktree';
import { copyFilesLeftUncommitted } from './copy-files-left-uncommitted';
import { createOrRepairWorktree, type WorktreeServices } from './create-worktree';

export interface WorktreeActivation {
  /** The checkout next to which the worktree is created. */
  projectPath: string;
  /**
   * The base branch with which the chat's changes are compared. Defaults to the branch that is currently checked out,
   * or to the repository's default branch if no branch is checked out.
   */
  trunk?: string;
  /** The folder from which the new worktree gets its commit and uncommitted changes. */
  carryFrom: string;
  /**
   * If this is set, the worktree starts from this commit. Of the uncommitted changes, it only gets those that the user
   * has left out of earlier commits.
   */
  fixedStartPoint?: string;
  /** Whether to leave out the uncommitted changes of `carryFrom`. */
  noCopy?: boolean;
}

/** Moves a conversation to a new worktree, which starts as a copy of its previous checkout. */
export async function activateConversationWorktree(
  { projectPath, trunk, carryFrom, fixedStartPoint, noCopy }: WorktreeActivation,
  services: WorktreeServices & WorktreeAssignmentStore,
): Promise<AssignedWorktree> {
  const request = { originalProjectPath: projectPath, baseBranch: trunk, createBranch: true };
  const startingState = fixedStartPoint ? { startPoint: fixedStartPoint } : { carryFrom, noCopy };
  const creation = await createOrRepairWorktree({ ...request, ...startingState }, services);
  if (!creation.success) throw new Error(creation.error);
  if (fixedStartPoint) {
    const { resolvedProjectPath } = creation.context;
    await copyFilesLeftUncommitted(carryFrom, resolvedProjectPath).catch(async (error) => {
      await creation.rollback();
      throw error;
    });
  }
  return assignWorktreeToConversation(creation, services);
}
