import { readPublicationCommitSnapshot } from '../publishing/commit-snapshot';
import type { WorktreeActivation } from '../workspace/worktrees/activate-worktree';
import type { WorktreeCreation } from '../workspace/worktrees/create-worktree';

interface UnboundWorktree {
  creation: WorktreeCreation;
  state: string;
}

/**
 * Keeps new worktrees that couldn't be assigned to their conversations, so that the next attempt can use them. A
 * worktree is reused only for an identical request, and only if the worktree and its source folder are unchanged.
 */
export class UnboundWorktrees {
  private readonly worktrees = new Map<string, UnboundWorktree>();

  async add(
    conversationId: string,
    beginning: WorktreeActivation,
    creation: WorktreeCreation,
  ): Promise<void> {
    const state = await this.stateOf(beginning, creation);
    if (state) this.worktrees.set(conversationId, { creation, state });
  }

  async take(
    conversationId: string,
    beginning: WorktreeActivation,
  ): Promise<WorktreeCreation | null> {
    const worktree = this.worktrees.get(conversationId);
    this.worktrees.delete(conversationId);
    if (!worktree) return null;
    const currentState = await this.stateOf(beginning, worktree.creation);
    if (currentState !== worktree.state) return null;
    // A rollback doesn't remove the worktree, because someone may already have changed files in it.
    return { ...worktree.creation, rollback: async () => {} };
  }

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
