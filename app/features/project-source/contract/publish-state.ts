/** What a checkout holds that is not committed, or not pushed yet. */
export interface GitPublishState {
  /** "HEAD" while no branch is checked out. */
  branch: string;
  /** Null on a branch without a commit. */
  localHeadSha: string | null;
  hasChanges: boolean;
  hasStagedChanges: boolean;
  /** Also for conflicts. */
  hasUnstagedChanges: boolean;
  hasUntrackedChanges: boolean;
  /** Each path once: staged, unstaged, untracked, conflicted. */
  changedFiles: string[];
  staged: number;
  /** Without the conflicts. */
  unstaged: number;
  /** A folder that is new counts once. */
  untracked: number;
  conflicted: number;
  hasUpstream: boolean;
  hasHead: boolean;
  ahead: number;
  behind: number;
}
