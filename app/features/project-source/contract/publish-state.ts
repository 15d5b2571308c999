/** A checkout's uncommitted changes and unpushed commits. */
export interface GitPublishState {
  /** The checked-out branch, or "HEAD" if no branch is checked out. */
  branch: string;
  /** Null on a branch without a commit. */
  localHeadSha: string | null;
  hasChanges: boolean;
  /** Whether the user has decided to leave all current changes uncommitted, and they haven't changed since. */
  areChangesKeptUncommitted?: boolean;
  hasStagedChanges: boolean;
  /** Whether there are unstaged changes or conflicts. */
  hasUnstagedChanges: boolean;
  hasUntrackedChanges: boolean;
  /** All changed paths without duplicates: first staged, then unstaged, untracked and conflicted ones. */
  changedFiles: string[];
  staged: number;
  /** The number of files with unstaged changes, without conflicted ones. */
  unstaged: number;
  /** The number of untracked entries. An untracked folder counts as one. */
  untracked: number;
  conflicted: number;
  hasUpstream: boolean;
  hasHead: boolean;
  ahead: number;
  behind: number;
}
