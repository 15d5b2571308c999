import { withDeadline } from '../../../base/common/deadline';
import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import type { ConversationRecord } from '../../features/project-source/contract/conversation-record';
import { showMessageIfSlow } from '../kit';
import { formatCount } from '../kit/format-count';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { remoteHostConversationId } from '../services/placement/conversation-placement';
import { platformService } from '../services/platform/platform-service';
import { mayHaveRunningAgents, RUNNING_AGENTS_WARNING } from '../services/running-agents';
import { runtimeHandoffClient } from './runtime-handoff-client';

const GIT_TIMEOUT_MS = 5000;
const MAX_PARALLEL_CHECKS = 4;
export const CHECKING_UNMERGED_WORK = 'Checking for unmerged changes…';
const PERMANENT_REMOVAL = 'This will permanently remove this chat.';
const NO_UNDO = 'This action cannot be undone.';
/** Warns that a chat's cloud sandbox is deleted together with the chat. */
export const SANDBOX_WARNING =
  'This will permanently delete the VM container and all data stored in it. We recommend using “Work locally” to transfer your project to your computer before deleting.';

/** Returns whether the chat has a cloud sandbox. */
export async function hasActiveRuntimeHandoff(conversationId: string): Promise<boolean> {
  const status = await runtimeHandoffClient.getStatus(conversationId);
  return status !== null && status.phase !== 'idle';
}

interface UnmergedWork {
  /** The amount of work, such as "2 commits". Null for work on another computer, which can't be inspected from here. */
  amount: string | null;
  folder: string;
  branch: string;
}

/**
 * Returns the unmerged work in a chat's worktree, or null if there is none. Must be called with a conversation object
 * that was just loaded, because an object that was loaded earlier may lack the worktree.
 */
async function findUnmergedWork(conversation: Conversation): Promise<UnmergedWork | null> {
  const { git, pull_request: pullRequest } = (conversation.metadata ?? {}) as NonNullable<
    ConversationRecord['metadata']
  >;
  const baseBranch = git?.base_branch;
  if (git?.mode !== 'worktree' || !baseBranch) return null;
  const folder = git.resolved_project_path;
  const isMerged =
    pullRequest?.state.toLowerCase() === 'merged' && pullRequest.branch === git.branch;

  const isOnOtherComputer = remoteHostConversationId(conversation) !== null;
  if (isOnOtherComputer) {
    // If the chat runs in the cloud, none of its work is kept, because the sandbox is deleted with the chat.
    const isInCloud = conversation.host_runtime?.location === 'cloud';
    return isMerged || isInCloud ? null : { amount: null, folder, branch: git.branch };
  }

  const mergedCommit = isMerged ? pullRequest.head_sha : null;
  const work = await withDeadline(
    () => platformService.getUnmergedWork(folder, baseBranch, mergedCommit),
    GIT_TIMEOUT_MS,
    'Git did not respond in time.',
  );
  if (!work.success) return null;
  const { commitCount, changedFileCount, branch } = work;
  const counts = [
    ...(commitCount > 0 ? [formatCount(commitCount, 'commit')] : []),
    ...(changedFileCount > 0 ? [formatCount(changedFileCount, 'uncommitted file')] : []),
  ];
  return counts.length > 0 ? { amount: counts.join(' and '), folder, branch } : null;
}

/**
 * Describes the unmerged work in the worktrees of these chats. This work is kept when the chats are removed. The chats
 * must have just been loaded, because older data may lack the worktree.
 */
export async function describeUnmergedWork(chats: readonly Conversation[]): Promise<string> {
  const findWork = async (chat: Conversation) => {
    const chatWithMetadata = chat.metadata ? chat : await cloudApi.getConversation(chat.id);
    return findUnmergedWork(chatWithMetadata);
  };
  let remoteChatCount = 0;
  const lines = await mapWithConcurrency(MAX_PARALLEL_CHECKS, chats, async (chat) => {
    // If the unmerged work can't be determined, the confirmation doesn't mention it.
    const work = await findWork(chat).catch(() => null);
    if (!work) return '';
    if (work.amount) return `“${chat.title || 'New chat'}”: ${work.amount} in ${work.folder}\n`;
    remoteChatCount++;
    return '';
  });

  const localWork = lines.join('');
  const localWorkList = localWork && `These unmerged changes will be kept:\n${localWork}`;
  if (remoteChatCount === 0) return localWorkList;
  const remoteChats = formatCount(remoteChatCount, 'chat');
  return `${localWorkList}${remoteChats} ran on another computer. Any unmerged changes will be kept there.\n`;
}

function describeKeptWork({ amount, folder, branch }: UnmergedWork): string {
  const folderAndBranch =
    branch === 'HEAD' ? `in ${folder}` : `in ${folder}, on the branch ${branch}`;
  return amount
    ? `This chat’s unmerged changes will be kept: ${amount} ${folderAndBranch}.\n`
    : `This chat ran on another computer. If you remove it, any unmerged changes will be kept there, ${folderAndBranch}.\n`;
}

/**
 * Returns the text of the dialog that confirms removing a chat. It mentions unmerged work, which is kept, and a cloud
 * sandbox, which is deleted.
 */
export async function removeChatConfirmText(
  conversationId: string,
  { hasUndo }: { hasUndo: boolean },
): Promise<string> {
  const [hasSandbox, unmergedWork, isAgentRunning] = await showMessageIfSlow(
    CHECKING_UNMERGED_WORK,
    Promise.all([
      hasActiveRuntimeHandoff(conversationId),
      cloudApi
        .getConversation(conversationId)
        .then(findUnmergedWork)
        .catch(() => null),
      mayHaveRunningAgents([{ id: conversationId }]),
    ]),
  );
  const warnings = [
    PERMANENT_REMOVAL,
    ...(isAgentRunning ? [RUNNING_AGENTS_WARNING] : []),
    ...(hasSandbox ? [SANDBOX_WARNING] : []),
    ...(hasUndo ? [] : [NO_UNDO]),
  ];
  const keptWork = unmergedWork ? describeKeptWork(unmergedWork) : '';
  return `Remove chat?\n${keptWork}${warnings.join(' ')}`;
}
