import { createRequestChannel } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';

/** The states to compare: the files with the index, the index with HEAD, or HEAD with the main branch. */
export type GitDiffMode = 'unstaged' | 'staged' | 'committed';
/** The changes to revert: a file's unstaged ones or its staged ones. An untracked file is deleted. */
export type GitRevertMode = 'unstaged' | 'staged' | 'untracked';

export interface CommittedDiffFacts {
  commitCount?: number;
  /** The full ref name of the branch that HEAD is compared with. */
  baseRef?: string;
  /** The ID of the branch's latest commit. */
  head?: string;
}

export interface GitDiffText extends CommittedDiffFacts {
  diff: string;
  /** Untracked files, which `git diff` leaves out. */
  untrackedPaths: string[];
  /** The untracked files whose content isn't in `diff`, because the diff would get too long. */
  omittedPaths?: string[];
}

export type GitFileStatus =
  'added' | 'deleted' | 'renamed' | 'modified' | 'untracked' | 'conflicted';

export interface GitDiffFileEntry {
  /** The path relative to the checkout, with "/" as the separator. */
  path: string;
  oldPath?: string;
  status: GitFileStatus;
}

export interface GitDiffList extends CommittedDiffFacts {
  files: GitDiffFileEntry[];
  /** A string that changes whenever the list of changes or the content of a file in that list changes. */
  version: string;
  /**
   * The staged changes. They are included in the response for unstaged changes, because the same git command returns
   * both.
   */
  staged?: GitDiffList;
}

export interface GitDiffFileText {
  diff: string;
  untracked: boolean;
}

export interface GitDiffFileStatus {
  changed: boolean;
  status?: GitFileStatus;
}

export type GitFileActionResult = IpcResult<{ stdout: string }>;

/** Channels for reading a checkout's changes, and for staging or reverting them. */
export const diffChannels = {
  gitDiff: createRequestChannel<[projectPath: string, mode?: GitDiffMode], IpcResult<GitDiffText>>(
    'project:get-git-diff',
    2,
  ),
  gitDiffList: createRequestChannel<
    [projectPath: string, mode?: GitDiffMode],
    IpcResult<GitDiffList>
  >('project:get-git-diff-list', 2),
  gitDiffFile: createRequestChannel<
    [projectPath: string, filePath: string, mode?: GitDiffMode, oldPath?: string],
    IpcResult<GitDiffFileText>
  >('project:get-git-diff-file', 4),
  gitDiffStatus: createRequestChannel<
    [projectPath: string, filePath: string, mode?: GitDiffMode],
    IpcResult<GitDiffFileStatus>
  >('project:get-git-diff-status', 3),
  stageFile: createRequestChannel<[projectPath: string, filePath: string], GitFileActionResult>(
    'project:stage-file',
    2,
  ),
  revertFile: createRequestChannel<
    [projectPath: string, filePath: string, mode?: GitRevertMode],
    GitFileActionResult
  >('project:revert-file', 3),
};
