import type { AccessChangeNotifier } from '../access-notifier';
import type { ConversationRecordBuilder, RecordServices } from './conversation-records';
import type { ConversationRow } from './conversation-store';
import { createTitleFromPrompt } from './conversation-title';

export interface ConversationServices extends RecordServices {
  records: ConversationRecordBuilder;
  access: AccessChangeNotifier;
  /**
   * Deletes the data that other modules store for a conversation. Must be called in a transaction. Returns a function
   * that deletes what isn't in the database, such as files.
   */
  forget(conversationId: string): () => void;
  /**
   * Returns the names of the files attached to the conversation's prompts, in the order in which they were uploaded.
   */
  filesOf(conversationId: string): string[];
}

/** Changes conversations, and notifies everyone who takes part in them. */
export function createConversationEditor(services: ConversationServices) {
  const { context, projects, conversations, records, access, actors } = services;
  const { database } = context;

  function announceUpdate(row: ConversationRow, before?: ConversationRow) {
    const { id: conversation_id, title } = row;
    // Clients stop the development server of a chat each time they receive the status `archived`, so only a changed
    // status is sent.
    const status = row.status === before?.status ? undefined : row.status;
    const message = { type: 'conversation.updated', conversation_id, title, status };
    for (const userId of records.participants(row)) {
      context.publish(`chat:user:${userId}`, message);
    }
    context.publish(`chat:conversation:${row.id}`, message);
  }

  /** Returns the IDs of a chat and of its subagents' conversations. */
  const withAgents = (chat: ConversationRow): string[] =>
    [chat, ...conversations.children(chat.id)].map(({ id }) => id);

  function change(row: ConversationRow, changes: Partial<ConversationRow>): ConversationRow {
    const changed = conversations.update(row.id, changes) ?? row;
    announceUpdate(changed, row);
    if (row.permission_mode !== changed.permission_mode) actors.followPermissions(row.id);
    const isBack = row.status === 'archived' && changed.status === 'active';
    if (isBack) actors.bringBack(withAgents(changed));
    return changed;
  }

  function restoreFromArchive(conversationId: string): void {
    const row = conversations.conversation(conversationId);
    const chat = row && conversations.root(row);
    if (chat?.status === 'archived') change(chat, { status: 'active' });
  }

  return {
    announceUpdate,
    change,
    restoreFromArchive,

    /**
     * Deletes conversations together with those of their subagents. `deleteMore` can delete other data in the same
     * transaction. If one part fails, nothing is deleted.
     */
    deleteConversations(deleted: ConversationRow[], deleteMore = () => {}) {
      const ids = new Set(deleted.map(({ id }) => id));
      const children = deleted.flatMap(({ id }) => conversations.children(id));
      const rows = [...deleted, ...children.filter(({ id }) => !ids.has(id))];
      const audiences = deleted.map((row) => ({ row, people: records.participants(row) }));
      // Ends turns and deletes files only after the transaction, because neither can be undone.
      const finishDeletions: (() => void)[] = database.transaction(() => {
        const callbacks = rows.flatMap(({ id }) => [actors.forget(id), services.forget(id)]);
        for (const { id } of rows) conversations.delete(id);
        deleteMore();
        return callbacks;
      })();
      for (const end of finishDeletions) end();
      for (const { row, people } of audiences) {
        for (const userId of people) access.conversation(userId, row, 'revoked');
      }
    },

    /**
     * Removes a member from a project's chats. Chats that ran on the member's computer move to the computer of the
     * project's owner. Calls `removeMember` in the same transaction.
     */
    handOverChats(projectId: string, formerMemberId: string, removeMember: () => void) {
      const owner = projects.owner(projectId)?.account_id;
      if (!owner) throw new Error('The owner of this project was not found.');
      const checkout = projects.checkoutsOf(projectId, owner)[0];
      const chats = conversations.ofProject(projectId);
      const hosted = chats.filter((row) => row.host_id === formerMemberId);
      const ids = (rows: ConversationRow[]) => rows.map((row) => row.id);
      // Cancels all prompts in the chats that the former member has hosted. These chats are about to move to the
      // project owner's computer, where the prompts would otherwise run.
      actors.withdraw(ids(hosted), null);
      actors.withdraw(ids(chats), formerMemberId);
      database.transaction(() => {
        removeMember();
        for (const row of hosted) {
          const { git, ...metadata } = JSON.parse(row.metadata);
          conversations.update(row.id, {
            host_id: owner,
            host_device_id: checkout?.device_id ?? null,
            execution_binding_id: checkout?.id ?? null,
            permission_mode: 'ask_first',
            metadata: JSON.stringify({ ...metadata, ...(git && { has_work_elsewhere: true }) }),
          });
        }
      })();
      actors.followHosts();
      for (const { id } of hosted) {
        const row = conversations.conversation(id);
        if (row) announceUpdate(row);
      }
    },

    /** Archives a chat and stops its agents. If they can't be stopped, the chat is unarchived again. */
    async archive(
      row: ConversationRow,
      userId: string,
      changes: Partial<ConversationRow>,
    ): Promise<ConversationRow> {
      // Archives the chat before stopping the running turn. Otherwise, the next waiting prompt would start.
      const archived = change(row, { ...changes, status: 'archived' });
      try {
        await actors.archive(withAgents(row), userId);
      } catch (error) {
        restoreFromArchive(row.id);
        throw error;
      }
      return archived;
    },

    /**
     * Sets the title of an untitled chat from its first prompt or, if that has no text, from the first attached file.
     */
    nameAfterPrompt(conversationId: string) {
      const row = conversations.conversation(conversationId);
      if (!row || row.title !== null) return;
      const { lastPromptPreview: prompt } = actors.activity(conversationId);
      if (prompt === null) return;
      const title = createTitleFromPrompt(prompt) ?? services.filesOf(conversationId)[0];
      if (title) change(row, { title });
    },
  };
}

export type ConversationEditor = ReturnType<typeof createConversationEditor>;
