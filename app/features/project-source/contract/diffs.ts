import { request } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';

/** What is compared: the files with the index, the index with HEAD, or HEAD with the trunk. */
export type GitDiffMode = 'unstaged' | 'staged' | 'committed';
/** What is taken back: a file's changes, its place in the next commit, or a new file itself. */
export type GitRevertMode = 'unstaged' | 'staged' | 'untracked';

/** Of the branch's own commits alone. */
export interface CommittedDiffFacts {
  commitCount?: number;
  /** The full name of what the branch is compared with. */
  baseRef?: string;
  /** The last of them. */
  head?: string;
}

export interface GitDiffText extends CommittedDiffFacts {
  diff: string;
  /** New files, which git itself leaves out of a diff. */
  untrackedPaths: string[];
}

export type GitFileStatus =
  'added' | 'deleted' | 'renamed' | 'modified' | 'untracked' | 'conflicted';

export interface GitDiffFileEntry {
  /** Relative to the checkout, with "/". */
  path: string;
  oldPath?: string;
  status: GitFileStatus;
}

export interface GitDiffList extends CommittedDiffFacts {
  files: GitDiffFileEntry[];
  /** Another text whenever a listed change, or a file behind it, is another. */
  version: string;
  /** Comes along with the unstaged changes: the same commands tell of both. */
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

/** What has changed in a checkout, file by file. */
export const diffChannels = {
  gitDiff: request<[projectPath: string, mode?: GitDiffMode], IpcResult<GitDiffText>>(
    'project:get-git-diff',
    2,
  ),
  gitDiffList: request<[projectPath: string, mode?: GitDiffMode], IpcResult<GitDiffList>>(
    'project:get-git-diff-list',
    2,
  ),
  gitDiffFile: request<
    [projectPath: string, filePath: string, mode?: GitDiffMode, oldPath?: string],
    IpcResult<GitDiffFileText>
  >('project:get-git-diff-file', 4),
  gitDiffStatus: request<
    [projectPath: string, filePath: string, mode?: GitDiffMode],
    IpcResult<GitDiffFileStatus>
  >('project:get-git-diff-status', 3),
  stageFile: request<[projectPath: string, filePath: string], GitFileActionResult>(
    'project:stage-file',
    2,
  ),
  revertFile: request<
    [projectPath: string, filePath: string, mode?: GitRevertMode],
    GitFileActionResult
  >('project:revert-file', 3),
};
