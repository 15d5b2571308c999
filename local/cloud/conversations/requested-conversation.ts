import type { Context } from 'hono';
import { requireParticipant } from '../request-checks';
import { type CloudContext, type CloudEnvironment, CloudError } from '../service-module';
import type { ConversationRow, ConversationStore } from './conversation-store';

/** Creates functions that find the conversation in a request, and check whether the caller may read or change it. */
export function createConversationLookup(
  context: Pick<CloudContext, 'conversationRole'>,
  conversations: Pick<ConversationStore, 'conversation'>,
) {
  /** Returns the requested conversation. Throws an error if the caller doesn't take part in it. */
  function conversationOf(c: Context<CloudEnvironment>, id?: string): ConversationRow {
    const row = conversations.conversation(requireParticipant(context, c, id).id);
    if (!row) throw new Error('This chat was not found in the database.');
    return row;
  }

  /** Works like `conversationOf`, but also throws an error if the caller isn't the conversation's host. */
  function hostedConversation(c: Context<CloudEnvironment>): ConversationRow {
    const row = conversationOf(c);
    if (row.host_id !== c.get('caller').userId) {
      throw new CloudError(403, 'host_only', 'Only the person who hosts this chat can change it.');
    }
    return row;
  }

  return { conversationOf, hostedConversation };
}

export type ConversationLookup = ReturnType<typeof createConversationLookup>;
