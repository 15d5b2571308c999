import { createEventChannel, createRequestChannel } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ConversationRecord } from './conversation-record';
import type { GitContext } from './git-context';

export interface GitBranchListing {
  branches: { name: string; current: boolean }[];
  currentBranch: string | null;
}

/** The branch to switch to. If both properties are set, `newBranch` is created and `branch` is ignored. */
export interface GitBranchSwitchRequest {
  newBranch?: string | null;
  /** The branch that the new branch starts from. */
  baseBranch?: string | null;
  branch?: string | null;
}

/** The commits and changed files that a branch has in addition to its base branch. */
export interface GitBranchSummary {
  branch: string;
  /** Commit subjects, newest first. */
  commits: string[];
  changedFiles: string[];
  diffstat: string;
  /** The first changed paths, joined into one line. */
  branchDiffSummary: string;
}

/**
 * Commits and uncommitted changes of a worktree that aren't in its base branch yet. Deleting the worktree would delete
 * them.
 */
export interface UnmergedWork {
  branch: string;
  commitCount: number;
  /** The number of files with uncommitted changes. */
  changedFileCount: number;
}

export interface ConversationMoveRequest {
  conversationId: string;
  projectPath: string;
}

export interface ConversationWorktreeMoveRequest extends ConversationMoveRequest {
  baseBranch: string;
  /** Whether to recreate the missing worktree folder of `branch`, instead of creating a new worktree. */
  repair?: boolean;
  branch?: string;
}

export type ConversationMoveResult = IpcResult<{
  context: GitContext;
  conversation: ConversationRecord;
}>;

type ContextResult = IpcResult<{ context: GitContext }>;

/** Channels for branches and worktrees. */
export const branchChannels = {
  gitInit: createRequestChannel<[projectPath: string], ContextResult>('project:git-init', 1),
  gitContext: createRequestChannel<
    [projectPath: string],
    ContextResult & { unsupportedReason?: string }
  >('project:git-context', 1),
  gitBranches: createRequestChannel<
    [projectPath: string, query?: string],
    IpcResult<GitBranchListing>
  >('project:git-branches', 2),
  gitSwitchBranch: createRequestChannel<
    [projectPath: string, request: GitBranchSwitchRequest],
    ContextResult
  >('project:git-switch-branch', 2),
  gitBranchSummary: createRequestChannel<
    [projectPath: string, baseBranch: string],
    IpcResult<GitBranchSummary>
  >('project:git-branch-summary', 2),
  /**
   * Counts the commits and changed files of a worktree that aren't merged yet. `mergedHead` is the last commit that a
   * pull request has merged, if known.
   */
  gitUnmergedWork: createRequestChannel<
    [worktree: string, baseBranch: string, mergedHead?: string | null],
    IpcResult<UnmergedWork>
  >('project:git-unmerged-work', 3),
  /** Updates the project folders with commits that were merged on the git host, but haven't been pulled yet. */
  followMerges: createRequestChannel<[], void>('project:follow-merges', 0),
  /** A message for the user: what was merged into a project folder, or why the folder couldn't be updated. */
  projectFolderNotice: createEventChannel<string>('project:folder-notice'),
  moveConversationToWorktree: createRequestChannel<
    [request: ConversationWorktreeMoveRequest],
    ConversationMoveResult
  >('project:git-move-conversation-to-worktree', 1),
  moveConversationToLocal: createRequestChannel<
    [request: ConversationMoveRequest],
    ConversationMoveResult
  >('project:git-move-conversation-to-local', 1),
};
