import { messageOf } from '../../../../../../base/common/message-of';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { GitContext } from '../../../contract/git-context';
import { conversationMatchesWorktreeContext } from '../git-context';
import type { WorktreeCreation } from './create-worktree';

/** The calls that store which worktree a conversation uses, and read it back. */
export interface ConversationBinding {
  persist: (context: GitContext) => Promise<ConversationRecord>;
  /** Throws if the cloud service doesn't answer. */
  readBack: () => Promise<ConversationRecord>;
  /** Called if nobody can tell whether the conversation is bound to the new worktree. */
  leave?: (creation: WorktreeCreation) => Promise<void>;
}

export interface BoundWorktree {
  context: GitContext;
  conversation: ConversationRecord;
}

/**
 * Binds a conversation to its new worktree. If storing the binding fails, the conversation is read back, because only
 * the answer may have been lost. The worktree is removed only if the conversation turns out to have another binding.
 */
export async function bindWorktree(
  creation: WorktreeCreation,
  { persist, readBack, leave }: ConversationBinding,
): Promise<BoundWorktree> {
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
      await leave?.(creation);
      throw error;
    });
    if (isBound(conversation)) return { context, conversation };
    await rollback();
  } catch (error) {
    throw new Error(
      `Worktree handoff could not confirm authoritative conversation state: ${messageOf(error)}`,
      { cause: failure },
    );
  }
  throw failure;
}
