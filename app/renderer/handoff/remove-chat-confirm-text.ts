import { withDeadline } from '../../../base/common/deadline';
import { mapWithConcurrency } from '../../../base/common/map-with-concurrency';
import type { ConversationRecord } from '../../features/project-source/contract/conversation-record';
import { tellIfLate } from '../kit';
import { counted } from '../kit/counted';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { remoteHostConversationId } from '../services/placement/conversation-placement';
import { platformService } from '../services/platform/platform-service';
import { mayBeAtWork, WORK_ENDS } from '../services/work-under-way';
import { runtimeHandoffClient } from './runtime-handoff-client';

const LOOK_MS = 5000;
const LOOKS_AT_A_TIME = 4;
export const LOOKING_FOR_WORK = 'Looking for work that isn’t merged yet…';
const REMOVED = 'This will permanently remove this chat.';
const FOR_GOOD = 'This action cannot be undone.';
/** What goes with a chat whose work is in the cloud. */
export const SANDBOX_WARNING =
  'This will permanently delete the VM container and all data stored in it. We recommend using “Work locally” to transfer your project to your computer before deleting.';

/** Whether the chat has a machine of its own in the cloud. */
export async function hasActiveRuntimeHandoff(conversationId: string): Promise<boolean> {
  const status = await runtimeHandoffClient.getStatus(conversationId);
  return status !== null && status.phase !== 'idle';
}

interface UnmergedWork {
  /** Null on another computer: nobody can look there from here. */
  what: string | null;
  folder: string;
  branch: string;
}

/**
 * Without the chat nothing leads to the worktree any more. Null where it has nothing of its own. The
 * conversation must have just been read: what the window holds may be older than the worktree.
 */
async function findUnmergedWork(conversation: Conversation): Promise<UnmergedWork | null> {
  const { git, pull_request: pr } = (conversation.metadata ?? {}) as NonNullable<
    ConversationRecord['metadata']
  >;
  const baseBranch = git?.base_branch;
  if (git?.mode !== 'worktree' || !baseBranch) return null;
  const folder = git.resolved_project_path;
  const isMerged = pr?.state.toLowerCase() === 'merged' && pr.branch === git.branch;
  if (remoteHostConversationId(conversation) !== null) {
    // A machine in the cloud goes with its chat.
    const isKept = !isMerged && conversation.host_runtime?.location !== 'cloud';
    return isKept ? { what: null, folder, branch: git.branch } : null;
  }
  const work = await withDeadline(
    () => platformService.getUnmergedWork(folder, baseBranch, isMerged ? pr.head_sha : null),
    LOOK_MS,
    'Git did not answer in time.',
  );
  if (!work.success) return null;
  const parts = [
    work.commitCount > 0 && counted(work.commitCount, 'commit'),
    work.changedFileCount > 0 && counted(work.changedFileCount, 'uncommitted file'),
  ].filter(Boolean);
  return parts.length > 0 ? { what: parts.join(' and '), folder, branch: work.branch } : null;
}

/** What goes on lying in the worktrees of a project's chats, which were just listed, a line for each. */
export async function tellUnmergedWork(chats: readonly Conversation[]): Promise<string> {
  let elsewhere = 0;
  const lines = await mapWithConcurrency(LOOKS_AT_A_TIME, chats, async (chat) => {
    const { id, title } = chat;
    const look = async () =>
      findUnmergedWork(chat.metadata ? chat : await cloudApi.getConversation(id));
    const work = await look().catch(() => null);
    if (work?.what) return [`“${title || 'New chat'}”: ${work.what} in ${work.folder}\n`];
    if (work) elsewhere++;
    return [];
  });
  const all = lines.flat().join('');
  const here = all && `Some work isn’t merged yet, and will stay where it is:\n${all}`;
  return elsewhere > 0
    ? `${here}The work of ${counted(elsewhere, 'chat')} is on another computer. What isn’t merged yet will stay there.\n`
    : here;
}

/** What goes with a chat is asked first: work in the cloud would go as well. */
export async function removeChatConfirmText(
  conversationId: string,
  { hasUndo }: { hasUndo: boolean },
): Promise<string> {
  const [hasSandbox, work, isAtWork] = await tellIfLate(
    LOOKING_FOR_WORK,
    Promise.all([
      hasActiveRuntimeHandoff(conversationId),
      cloudApi
        .getConversation(conversationId)
        .then(findUnmergedWork)
        .catch(() => null),
      mayBeAtWork([{ id: conversationId }]),
    ]),
  );
  const branch = work && work.branch !== 'HEAD' ? `, on the branch ${work.branch}` : '';
  const place = work && `in ${work.folder}${branch}.\n`;
  const unmerged = work?.what
    ? `Its work isn’t merged yet: ${work.what} will stay ${place}`
    : work && `Its work is on another computer. What isn’t merged yet will stay there, ${place}`;
  const ending = isAtWork ? ` ${WORK_ENDS}` : '';
  const end = [hasSandbox && SANDBOX_WARNING, !hasUndo && FOR_GOOD].filter(Boolean);
  return `Remove chat?\n${unmerged ?? ''}${[REMOVED + ending, ...end].join(' ')}`;
}
