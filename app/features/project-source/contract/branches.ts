import { event, request } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';
import type { ConversationRecord } from './conversation-record';
import type { GitContext } from './git-context';

export interface GitBranchListing {
  branches: { name: string; current: boolean }[];
  currentBranch: string | null;
}

/** A new branch wins over an existing one. */
export interface GitBranchSwitchRequest {
  newBranch?: string | null;
  /** Where the new branch starts. */
  baseBranch?: string | null;
  branch?: string | null;
}

/** What a branch has that its base does not. */
export interface GitBranchSummary {
  branch: string;
  /** Subjects, the newest first. */
  commits: string[];
  changedFiles: string[];
  diffstat: string;
  /** The first changed paths in one line. */
  branchDiffSummary: string;
}

/** What would be missing if a worktree went. */
export interface UnmergedWork {
  branch: string;
  commitCount: number;
  /** Not committed. */
  changedFileCount: number;
}

export interface ConversationMoveRequest {
  conversationId: string;
  /** The project's own folder. */
  projectPath: string;
}

export interface ConversationWorktreeMoveRequest extends ConversationMoveRequest {
  baseBranch: string;
  /** Makes the lost worktree of `branch` again, in place of a new one. */
  repair?: boolean;
  branch?: string;
}

export type ConversationMoveResult = IpcResult<{
  context: GitContext;
  conversation: ConversationRecord;
}>;

type ContextResult = IpcResult<{ context: GitContext }>;

/** Branches and worktrees. */
export const branchChannels = {
  gitInit: request<[projectPath: string], ContextResult>('project:git-init', 1),
  gitContext: request<[projectPath: string], ContextResult & { unsupportedReason?: string }>(
    'project:git-context',
    1,
  ),
  gitBranches: request<[projectPath: string, query?: string], IpcResult<GitBranchListing>>(
    'project:git-branches',
    2,
  ),
  gitSwitchBranch: request<[projectPath: string, request: GitBranchSwitchRequest], ContextResult>(
    'project:git-switch-branch',
    2,
  ),
  gitBranchSummary: request<[projectPath: string, baseBranch: string], IpcResult<GitBranchSummary>>(
    'project:git-branch-summary',
    2,
  ),
  /** The last commit of the worktree that a pull request has brought into the base is known to some. */
  gitUnmergedWork: request<
    [worktree: string, baseBranch: string, mergedHead?: string | null],
    IpcResult<UnmergedWork>
  >('project:git-unmerged-work', 3),
  /** Brings to the projects' own folders what was merged while the application ended. */
  followMerges: request<[], void>('project:follow-merges', 0),
  /** What has come to such a folder, or why it could not, as a text for the user. */
  projectFolderNotice: event<string>('project:folder-notice'),
  moveConversationToWorktree: request<
    [request: ConversationWorktreeMoveRequest],
    ConversationMoveResult
  >('project:git-move-conversation-to-worktree', 1),
  moveConversationToLocal: request<[request: ConversationMoveRequest], ConversationMoveResult>(
    'project:git-move-conversation-to-local',
    1,
  ),
};
