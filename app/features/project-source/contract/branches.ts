import { request } from '../../../shared/channels/channel';
import type { ServiceRecord } from '../../../shared/ipc-result';

const onRequest = (name: string) => request<[request: ServiceRecord], ServiceRecord>(name, 1);
const onPath = (name: string) => request<[path: string], ServiceRecord>(name, 1);

/** Branches and worktrees. */
export const branchChannels = {
  gitInit: onPath('project:git-init'),
  gitContext: onPath('project:git-context'),
  gitBranches: request<[projectPath: string, query?: string], ServiceRecord>(
    'project:git-branches',
    2,
  ),
  gitSwitchBranch: request<[projectPath: string, request: ServiceRecord], ServiceRecord>(
    'project:git-switch-branch',
    2,
  ),
  gitBranchSummary: request<[projectPath: string, baseBranch?: string], ServiceRecord>(
    'project:git-branch-summary',
    2,
  ),
  moveConversationToWorktree: onRequest('project:git-move-conversation-to-worktree'),
  moveConversationToLocal: onRequest('project:git-move-conversation-to-local'),
};
