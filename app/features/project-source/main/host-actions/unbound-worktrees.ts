import { readPublicationCommitSnapshot } from '../publishing/commit-snapshot';
import type { WorktreeActivation } from '../workspace/worktrees/activate-worktree';
import type { WorktreeCreation } from '../workspace/worktrees/create-worktree';

interface LeftWorktree {
  creation: WorktreeCreation;
  state: string;
}

/**
 * Keeps new worktrees that couldn't be assigned to their conversations, for the next attempt. A worktree is used again
 * only if the request is the same, and if neither the worktree nor the folder from which it was created has changed.
 */
export class UnboundWorktrees {
  private readonly left = new Map<string, LeftWorktree>();

  async add(
    conversationId: string,
    beginning: WorktreeActivation,
    creation: WorktreeCreation,
  ): Promise<void> {
    const state = await this.stateOf(beginning, creation);
    if (state) this.left.set(conversationId, { creation, state });
  }

  async take(
    conversationId: string,
    beginning: WorktreeActivation,
  ): Promise<WorktreeCreation | null> {
    const unboundWorktree = this.left.get(conversationId);
    this.left.delete(conversationId);
    if (
      !unboundWorktree ||
      (await this.stateOf(beginning, unboundWorktree.creation)) !== unboundWorktree.state
    )
      return null;
    // A rollback doesn't remove the worktree, because someone may already have changed files in it.
    return { ...unboundWorktree.creation, rollback: async () => {} };
  }

  /** Returns a text that changes with the files of both folders, or null if they can't be read. */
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
