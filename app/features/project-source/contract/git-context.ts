/** Where a conversation's git commands run, and what its work is compared with. */
export interface GitContext {
  /** The repository's own checkout, or a linked worktree that was made for a conversation. */
  mode: 'local' | 'worktree';
  originalProjectPath: string;
  /** Where commands run. */
  resolvedProjectPath: string;
  branch: string;
  baseBranch: string | null;
  /** Of the project's own repository. */
  repoRoot: string;
  worktreePath: string | null;
  /** Only from a worktree that was just made; null while its branch has no commit. */
  headSha?: string | null;
}

/** The git context as the cloud service keeps it in a conversation's metadata. */
export interface ConversationGitMetadata {
  mode: 'local' | 'worktree';
  resolved_project_path: string;
  branch: string;
  base_branch: string | null;
  repo_root: string;
  worktree_path: string | null;
  updated_at: string;
}
