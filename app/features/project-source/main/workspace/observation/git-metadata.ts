import type { ConversationGitMetadata } from '../../../contract/git-context';

type StoredGitMetadata = ConversationGitMetadata | null | undefined;

/**
 * Updates the stored metadata with the current state of the checkout. A conversation's worktree always stays the same.
 */
export const mergeLiveGitMetadata = (
  stored: StoredGitMetadata,
  live: ConversationGitMetadata,
): ConversationGitMetadata =>
  stored?.mode === 'worktree'
    ? { ...stored, branch: live.branch, updated_at: live.updated_at }
    : live;

/** Returns whether both contain the same checkout and branch. Ignores when they were stored. */
export function gitMetadataEquals(one: StoredGitMetadata, other: StoredGitMetadata): boolean {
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
export const getConversationFolder = (binding: StoredGitMetadata): string | null =>
  binding?.worktree_path || binding?.resolved_project_path || null;
