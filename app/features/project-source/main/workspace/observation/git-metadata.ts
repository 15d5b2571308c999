import type { ConversationGitMetadata } from '../../../contract/git-context';

type Binding = ConversationGitMetadata | null | undefined;

/**
 * Updates the stored metadata with what was read from the checkout. A conversation in a worktree keeps its worktree.
 */
export const mergeLiveGitMetadata = (
  stored: Binding,
  live: ConversationGitMetadata,
): ConversationGitMetadata =>
  stored?.mode === 'worktree'
    ? { ...stored, branch: live.branch, updated_at: live.updated_at }
    : live;

/** Returns whether both name the same checkout and branch, regardless of when they were stored. */
export function gitMetadataEquals(one: Binding, other: Binding): boolean {
  if (!one || !other) return one === other;
  return (
    one.mode === other.mode &&
    one.resolved_project_path === other.resolved_project_path &&
    one.branch === other.branch &&
    one.repo_root === other.repo_root &&
    (one.base_branch || null) === (other.base_branch || null) &&
    (one.worktree_path || null) === (other.worktree_path || null)
  );
}

/** Returns the folder in which the conversation works. */
export const checkoutOf = (binding: Binding): string | null =>
  binding?.worktree_path || binding?.resolved_project_path || null;
