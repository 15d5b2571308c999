/*
 * Decides how a conversation's stored git metadata relates to a fresh read of its checkout.
 */
import type { ConversationGitMetadata } from '../../../contract/git-context';

type StoredGitMetadata = ConversationGitMetadata | null | undefined;

/**
 * A stored worktree keeps its own paths and base branch, taking just the branch and time from
 * `live`.
 */
export const mergeLiveGitMetadata = (
  stored: StoredGitMetadata,
  live: ConversationGitMetadata,
): ConversationGitMetadata =>
  stored?.mode === 'worktree'
    ? { ...stored, branch: live.branch, updated_at: live.updated_at }
    : live;

/** Returns whether two metadata objects contain the same checkout and branch, regardless of when they were stored. */
export function gitMetadataEquals(first: StoredGitMetadata, second: StoredGitMetadata): boolean {
  // Strict equality, so null and undefined count as different.
  if (!first || !second) return first === second;
  return (
    first.mode === second.mode &&
    first.resolved_project_path === second.resolved_project_path &&
    first.branch === second.branch &&
    first.repo_root === second.repo_root &&
    (first.base_branch || null) === (second.base_branch || null) &&
    (first.worktree_path || null) === (second.worktree_path || null)
  );
}

/**
 * `||` also skips empty strings, so an empty worktree path falls through to the project path.
 */
export const getConversationFolder = (git: StoredGitMetadata): string | null =>
  git?.worktree_path || git?.resolved_project_path || null;
