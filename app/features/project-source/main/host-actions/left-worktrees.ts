import { readPublicationCommitSnapshot } from '../publishing/commit-snapshot';
import type { WorktreeActivation } from '../workspace/worktrees/activate-worktree';
import type { WorktreeCreation } from '../workspace/worktrees/create-worktree';

interface LeftWorktree {
  creation: WorktreeCreation;
  state: string;
}

/**
 * New worktrees to which their conversations couldn't be bound. The next attempt uses such a worktree if it would begin
 * in the same way, and if neither the worktree nor the folder where it began has changed.
 */
export class LeftWorktrees {
  private readonly left = new Map<string, LeftWorktree>();

  async leave(
    conversationId: string,
    beginning: WorktreeActivation,
    creation: WorktreeCreation,
  ): Promise<void> {
    const state = await this.stateOf(beginning, creation);
    if (state) this.left.set(conversationId, { creation, state });
  }

  async takeUp(
    conversationId: string,
    beginning: WorktreeActivation,
  ): Promise<WorktreeCreation | null> {
    const found = this.left.get(conversationId);
    this.left.delete(conversationId);
    if (!found || (await this.stateOf(beginning, found.creation)) !== found.state) return null;
    // Someone may already work there, so it must never be removed.
    return { ...found.creation, rollback: async () => {} };
  }

  /** Returns null if the state can't be read. */
  private stateOf(
    beginning: WorktreeActivation,
    { context }: WorktreeCreation,
  ): Promise<string | null> {
    const folders = [beginning.carryFrom, context.resolvedProjectPath];
    return Promise.all(folders.map(readPublicationCommitSnapshot)).then(
      (states) => JSON.stringify([beginning, ...states]),
      () => null,
    );
  }
}
