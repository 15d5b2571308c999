import { type BoundWorktree, bindWorktree, type ConversationBinding } from './bind-worktree';
import { createOrRepairWorktree, type WorktreeServices } from './create-worktree';

export interface WorktreeActivation {
  /** The checkout beside which the worktree is to lie. */
  projectPath: string;
  /** What the work is compared with; when left out, the branch where it begins, or the default one. */
  trunk?: string;
  /** The folder whose commit and changes go into the new worktree. */
  carryFrom: string;
  /** The commit to start at, whatever that folder has. */
  fixedStartPoint?: string;
  /** Leaves the changes behind. */
  noCopy?: boolean;
}

/** Gives a conversation a worktree that begins where it has worked so far. */
export async function activateConversationWorktree(
  { projectPath, trunk, carryFrom, fixedStartPoint, noCopy }: WorktreeActivation,
  services: WorktreeServices & ConversationBinding,
): Promise<BoundWorktree> {
  const request = { originalProjectPath: projectPath, baseBranch: trunk, createBranch: true };
  const beginning = fixedStartPoint ? { startPoint: fixedStartPoint } : { carryFrom, noCopy };
  const creation = await createOrRepairWorktree({ ...request, ...beginning }, services);
  if (!creation.success) throw new Error(creation.error);
  return bindWorktree(creation, services);
}
