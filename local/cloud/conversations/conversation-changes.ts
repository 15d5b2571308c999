import type { AccessNotifier } from '../access-notifier';
import type { ConversationRecordBuilder, RecordServices } from './conversation-records';
import type { ConversationRow } from './conversation-store';
import { createTitleFromPrompt } from './conversation-title';

export interface ConversationServices extends RecordServices {
  records: ConversationRecordBuilder;
  access: AccessNotifier;
  /** Deletes the records of what else belongs to a conversation; the answer deletes the rest. */
  forget(conversationId: string): () => void;
  /** The names of the files that its prompts brought along, the first one's first. */
  filesOf(conversationId: string): string[];
}

/** Changes conversations, and tells everyone who takes part. */
export function createConversationEditor(services: ConversationServices) {
  const { context, projects, conversations, records, access, actors } = services;
  const { database } = context;

  function announceUpdate(row: ConversationRow, before?: ConversationRow) {
    const { id: conversation_id, title } = row;
    // Told as news only: what has been started again in an archived chat goes on when that gets a new title.
    const status = row.status === before?.status ? undefined : row.status;
    const message = { type: 'conversation.updated', conversation_id, title, status };
    for (const userId of records.participants(row)) {
      context.publish(`chat:user:${userId}`, message);
    }
    context.publish(`chat:conversation:${row.id}`, message);
  }

  /** The chat itself, and those of the agents that work for it. */
  const withAgents = (chat: ConversationRow): string[] =>
    [chat, ...conversations.children(chat.id)].map(({ id }) => id);

  function change(row: ConversationRow, changes: Partial<ConversationRow>): ConversationRow {
    const changed = conversations.update(row.id, changes) ?? row;
    announceUpdate(changed, row);
    if (row.permission_mode !== changed.permission_mode) actors.followPermissions(row.id);
    // What has waited in the archive begins.
    const isBack = row.status === 'archived' && changed.status === 'active';
    if (isBack) actors.bringBack(withAgents(changed));
    return changed;
  }

  function bringBack(conversationId: string): void {
    const row = conversations.conversation(conversationId);
    const chat = row && conversations.root(row);
    if (chat?.status === 'archived') change(chat, { status: 'active' });
  }

  return {
    announceUpdate,
    change,
    bringBack,

    /** Deletes the conversations and whatever `andMore` deletes: all of it or nothing. */
    deleteConversations(deleted: ConversationRow[], andMore = () => {}) {
      const ids = new Set(deleted.map(({ id }) => id));
      const children = deleted.flatMap(({ id }) => conversations.children(id));
      const rows = [...deleted, ...children.filter(({ id }) => !ids.has(id))];
      const audiences = deleted.map((row) => ({ row, people: records.participants(row) }));
      // Turns and files cannot be brought back: they end once the deletion is stored.
      const endings: (() => void)[] = database.transaction(() => {
        const begun = rows.flatMap(({ id }) => [actors.forget(id), services.forget(id)]);
        for (const { id } of rows) conversations.delete(id);
        andMore();
        return begun;
      })();
      for (const end of endings) end();
      for (const { row, people } of audiences) {
        for (const userId of people) access.conversation(userId, row, 'revoked');
      }
    },

    /**
     * Ends a member's part in a project's chats, in one step with `leave`. The chats that he hosted stay
     * with the project, on its owner's desktop.
     */
    handOverChats(projectId: string, formerMemberId: string, leave: () => void) {
      const owner = projects.owner(projectId)?.account_id;
      if (!owner) throw new Error('A project has no owner.');
      const checkout = projects.checkoutsOf(projectId, owner)[0];
      const chats = conversations.ofProject(projectId);
      const hosted = chats.filter((row) => row.host_id === formerMemberId);
      const ids = (rows: ConversationRow[]) => rows.map((row) => row.id);
      // First of all: nothing that was sent to his computer may begin on the owner's.
      actors.withdraw(ids(hosted), null);
      actors.withdraw(ids(chats), formerMemberId);
      database.transaction(() => {
        leave();
        for (const row of hosted) {
          // The branch and the folders of his computer mean nothing on the owner's.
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

    /** Puts a chat away, and ends what its agents do there: both or, when it throws, neither. */
    async archive(
      row: ConversationRow,
      userId: string,
      changes: Partial<ConversationRow>,
    ): Promise<ConversationRow> {
      // First of all: what waits there must not begin once the turn has ended.
      const archived = change(row, { ...changes, status: 'archived' });
      try {
        await actors.archive(withAgents(row), userId);
      } catch (error) {
        bringBack(row.id);
        throw error;
      }
      return archived;
    },

    /** Names a chat after its first prompt, which may be a picture alone. */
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
