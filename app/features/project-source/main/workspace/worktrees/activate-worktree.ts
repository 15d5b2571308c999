import { run, validateRegisteredProject } from '../git-context';
import { type BoundWorktree, bindWorktree, type ConversationBinding } from './bind-worktree';
import { copyWorktreeFiles } from './carry-changes';
import { createOrRepairWorktree, type WorktreeServices } from './create-worktree';

export interface WorktreeActivation {
  /** The repository's own checkout. */
  projectPath: string;
  trunk: string;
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
  // Nothing runs in a folder before it is admitted.
  const project = validateRegisteredProject(projectPath, services.isProjectRootRegistered);
  if (!project.success) throw new Error(project.error);
  if (!fixedStartPoint) await services.ensureStarterBaseline?.(project.resolved);
  const head = await run('git', ['rev-parse', '--verify', 'HEAD'], carryFrom).catch(() => '');
  const creation = await createOrRepairWorktree(
    {
      originalProjectPath: project.resolved,
      baseBranch: trunk,
      startPoint: fixedStartPoint || head || undefined,
      createBranch: true,
    },
    services,
  );
  if (!creation.success) throw new Error(creation.error);
  if (!noCopy) {
    try {
      await copyWorktreeFiles(carryFrom, creation.context.resolvedProjectPath);
    } catch (error) {
      await creation.rollback();
      throw error;
    }
  }
  return bindWorktree(creation, services);
}
