/** Where a conversation's git commands run, and with which branch its changes are compared. */
export interface GitContext {
  /** "local" for the project folder, "worktree" for a worktree that was created for a conversation. */
  mode: 'local' | 'worktree';
  originalProjectPath: string;
  /** The folder in which git commands run. */
  resolvedProjectPath: string;
  branch: string;
  baseBranch: string | null;
  /** The top folder of the project's main checkout. */
  repoRoot: string;
  worktreePath: string | null;
  /** The latest commit of a newly created worktree, or null if its branch has no commit. Absent for other checkouts. */
  headSha?: string | null;
}

/** The git context as the cloud service stores it in a conversation's metadata. */
export interface ConversationGitMetadata {
  mode: 'local' | 'worktree';
  resolved_project_path: string;
  branch: string;
  base_branch: string | null;
  repo_root: string;
  worktree_path: string | null;
  updated_at: string;
}
