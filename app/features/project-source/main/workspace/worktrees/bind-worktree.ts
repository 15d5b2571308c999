import { messageOf } from '../../../../../../base/common/message-of';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { GitContext } from '../../../contract/git-context';
import { conversationMatchesWorktreeContext } from '../git-context';
import type { WorktreeCreation } from './create-worktree';

/** How the conversation that is to work in a new worktree is stored and read back. */
export interface ConversationBinding {
  persist: (context: GitContext) => Promise<ConversationRecord>;
  /** Fails when the cloud service cannot tell. */
  readBack: () => Promise<ConversationRecord>;
  /** Gets a worktree of which nobody can say whether the conversation is bound to it. */
  leave?: (creation: WorktreeCreation) => Promise<void>;
}

export interface BoundWorktree {
  context: GitContext;
  conversation: ConversationRecord;
}

/**
 * Binds a conversation to its new worktree. An answer that got lost decides nothing: the service is
 * asked what it has, and only when that is another binding is the worktree taken back.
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
