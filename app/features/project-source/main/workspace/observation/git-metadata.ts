import type { ConversationGitMetadata } from '../../../contract/git-context';

type Binding = ConversationGitMetadata | null | undefined;

/** A conversation in a worktree stays there, whatever branch was checked out meanwhile. */
export const mergeLiveGitMetadata = (
  stored: Binding,
  live: ConversationGitMetadata,
): ConversationGitMetadata =>
  stored?.mode === 'worktree'
    ? { ...stored, branch: live.branch, updated_at: live.updated_at }
    : live;

/** Whether both name the same checkout and branch, whenever they were written. */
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

/** Where the conversation works. */
export const checkoutOf = (binding: Binding): string | null =>
  binding?.worktree_path || binding?.resolved_project_path || null;
