import { request } from '../../../shared/channels/channel';
import type { ServiceRecord } from '../../../shared/ipc-result';

export type DiffMode = string;

/** What has changed in a checkout, file by file. */
export const diffChannels = {
  gitDiff: request<[path: string, mode: DiffMode], ServiceRecord>('project:get-git-diff', 2),
  gitDiffList: request<[path: string, mode: DiffMode], ServiceRecord>(
    'project:get-git-diff-list',
    2,
  ),
  gitDiffFile: request<
    [projectPath: string, filePath: string, mode: DiffMode, oldPath?: string],
    ServiceRecord
  >('project:get-git-diff-file', 4),
  gitDiffStatus: request<[projectPath: string, filePath: string, mode: DiffMode], ServiceRecord>(
    'project:get-git-diff-status',
    3,
  ),
  stageFile: request<[projectPath: string, filePath: string], ServiceRecord>(
    'project:stage-file',
    2,
  ),
  revertFile: request<[projectPath: string, filePath: string, mode: DiffMode], ServiceRecord>(
    'project:revert-file',
    3,
  ),
};
