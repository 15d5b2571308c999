import { getErrorMessage } from '../../../../../../base/common/message-of';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { GitContext } from '../../../contract/git-context';
import { conversationMatchesWorktreeContext } from '../git-context';
import type { WorktreeCreation } from './create-worktree';

/** Functions that store which worktree a conversation uses, and that read it back. */
export interface WorktreeAssignmentStore {
  persist: (context: GitContext) => Promise<ConversationRecord>;
  /** Reads the conversation from the cloud service. Throws if the service doesn't respond. */
  readBack: () => Promise<ConversationRecord>;
  onAssignmentUncertain?: (creation: WorktreeCreation) => Promise<void>;
}

export interface AssignedWorktree {
  context: GitContext;
  conversation: ConversationRecord;
}

/**
 * Stores that a conversation uses its new worktree. If the request fails, it may still have been carried out, so reads
 * the conversation to check. Removes the worktree only if the conversation certainly doesn't use it.
 */
export async function assignWorktreeToConversation(
  creation: WorktreeCreation,
  { persist, readBack, onAssignmentUncertain }: WorktreeAssignmentStore,
): Promise<AssignedWorktree> {
  const { context, rollback } = creation;
  const isBound = (conversation: ConversationRecord) =>
    conversationMatchesWorktreeContext(conversation, context);
  let failure: unknown;
  try {
    const conversation = await persist(context);
    if (isBound(conversation)) return { context, conversation };
    failure = new Error('Conversation binding did not match the verified worktree.');
  } catch (error) {
    failure = error;
  }
  try {
    const conversation = await readBack().catch(async (error) => {
      await onAssignmentUncertain?.(creation);
      throw error;
    });
    if (isBound(conversation)) return { context, conversation };
    await rollback();
  } catch (error) {
    throw new Error(
      `Worktree handoff could not confirm authoritative conversation state: ${getErrorMessage(error)}`,
      { cause: failure },
    );
  }
  throw failure;
}
