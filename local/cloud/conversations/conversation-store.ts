/*
 * Stores conversations, their pins and their collaborators in SQLite, and adds the list queries to
 * the same object. All statements are prepared once, when the store is created, and the methods
 * only bind values to them. Rows come back as stored, with JSON columns still as text, so callers
 * parse and serialize these themselves. Access is checked only by `role` and the list queries; the
 * other methods trust the ID they are given.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type Database from 'libsql';
import type { PermissionMode } from '../../runtime-link';
import type { ConversationRole } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import { createConversationListQueries, IS_VISIBLE } from './conversation-lists';

export type ConversationStatus = 'active' | 'archived';

export interface ConversationRow {
  id: string;
  /** The ID of the conversation whose agent has started this subagent. Null for all other conversations. */
  parent_id: string | null;
  /** The project to which the chat belongs, or null if it belongs to none. */
  project_id: string | null;
  /** The user who created the conversation. Null for old conversations, for which the service didn't record this. */
  creator_id: string | null;
  /** The user on whose computer the agents work. */
  host_id: string;
  /**
   * Null if no computer is recorded for the host.
   */
  host_device_id: string | null;
  /** The ID of the checkout in which the agents work. Null until the host's computer has prepared one. */
  execution_binding_id: string | null;
  /**
   * Null until the chat gets a title, which affects whose lists show a project chat.
   */
  title: string | null;
  status: ConversationStatus;
  /** In JSON. */
  model_selection: string | null;
  default_coding_executor: string | null;
  permission_mode: PermissionMode;
  /** In JSON. */
  metadata: string;
  /**
   * An ISO string in UTC, so that sorting the text sorts by time.
   */
  created_at: string;
  updated_at: string;
}

export function createConversationStore(database: Database.Database, now: () => number) {
  // Uses the clock passed to the store, so that its owner controls the time.
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createPreparedStatementFactory(database);
  const read = one<ConversationRow>('SELECT * FROM conversations WHERE id = ?');
  // Yields no row if the account can't see the conversation, and otherwise 1 for the host and 0
  // for others. In a project chat even the host must be a member of the project.
  const readRole = one<{ hosts: number }>(
    `SELECT c.host_id = ?1 AS hosts FROM conversations c WHERE c.id = ?2 AND ${IS_VISIBLE}`,
  );
  const insert = run(
    `INSERT INTO conversations (id, parent_id, title, project_id, creator_id, host_id, host_device_id, execution_binding_id, status,
       model_selection, default_coding_executor, permission_mode, metadata, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'active', ?, ?, ?, '{}', ?, ?)`,
  );
  // Leaves out the parent, project, creator and creation time, so these columns keep the values
  // they were inserted with.
  const update = run(
    `UPDATE conversations SET host_id = ?, host_device_id = ?, execution_binding_id = ?, title = ?, status = ?,
       model_selection = ?, default_coding_executor = ?, permission_mode = ?, metadata = ?, updated_at = ?
     WHERE id = ?`,
  );
  const remove = run('DELETE FROM conversations WHERE id = ?');
  const children = all<ConversationRow>('SELECT * FROM conversations WHERE parent_id = ?');
  const byProject = all<ConversationRow>('SELECT * FROM conversations WHERE project_id = ?');
  // Pinning again with the same scope isn't an error, and keeps the existing row.
  const pin = run(
    'INSERT INTO conversation_pins (account_id, conversation_id, scope) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  // Ignores the scope, so the chat is unpinned wherever it was pinned from.
  const unpin = run('DELETE FROM conversation_pins WHERE account_id = ? AND conversation_id = ?');
  const addCollaborator = run(
    'INSERT INTO conversation_collaborators (id, conversation_id, account_id) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const removeCollaborator = run(
    'DELETE FROM conversation_collaborators WHERE conversation_id = ? AND account_id = ?',
  );
  // The row ID normally follows the order of insertion, which keeps the list of participants
  // stable.
  const collaborators = all<{ id: string; account_id: string }>(
    'SELECT id, account_id FROM conversation_collaborators WHERE conversation_id = ? ORDER BY rowid',
  );

  return {
    ...createConversationListQueries(database),

    conversation: (id: string) => read(id),
    ofProject: (projectId: string) => byProject(projectId),

    role(accountId: string, conversationId: string): ConversationRole | null {
      const row = readRole(accountId, conversationId);
      if (!row) return null;
      return row.hosts === 1 ? 'host' : 'collaborator';
    },

    /** Returns the parent conversation of a subagent. Returns any other conversation unchanged. */
    root: (row: ConversationRow): ConversationRow =>
      (row.parent_id === null ? null : read(row.parent_id)) ?? row,
    children: (id: string) => children(id),

    // Model selection must already be JSON text. The title and parent default to null, and the row
    // starts as active with empty metadata.
    create(
      conversation: Omit<
        ConversationRow,
        'id' | 'parent_id' | 'title' | 'status' | 'metadata' | 'created_at' | 'updated_at'
      > &
        Partial<Pick<ConversationRow, 'id' | 'parent_id' | 'title'>>,
    ): ConversationRow {
      // Twelve random bytes give 24 hex digits, the same form as the IDs that the routes derive
      // from idempotency keys.
      const { id = `conv_${randomBytes(12).toString('hex')}` } = conversation;
      // The values are bound by position and must follow the order of the columns in the
      // statement.
      insert(
        id,
        conversation.parent_id ?? null,
        conversation.title ?? null,
        conversation.project_id,
        conversation.creator_id,
        conversation.host_id,
        conversation.host_device_id,
        conversation.execution_binding_id,
        conversation.model_selection,
        conversation.default_coding_executor,
        conversation.permission_mode,
        time(),
        time(),
      );
      // Reads the row back to include the values that the statement itself sets. It exists, since
      // the insert would otherwise have thrown.
      return read(id) as ConversationRow;
    },

    // Merges the changes into the current row and writes all changeable columns. An absent key
    // keeps its value, but a key that is present overwrites it, even with null or undefined.
    // Returns null for an unknown ID.
    update(id: string, changes: Partial<ConversationRow>): ConversationRow | null {
      const before = read(id);
      if (!before) return null;
      const next = { ...before, ...changes, updated_at: time() };
      update(
        next.host_id,
        next.host_device_id,
        next.execution_binding_id,
        next.title,
        next.status,
        next.model_selection,
        next.default_coding_executor,
        next.permission_mode,
        next.metadata,
        next.updated_at,
        id,
      );
      return next;
    },

    // True only if a row was deleted.
    delete: (id: string) => remove(id) > 0,

    pin(accountId: string, conversationId: string, scope: string): void {
      pin(accountId, conversationId, scope);
    },
    unpin(accountId: string, conversationId: string): void {
      unpin(accountId, conversationId);
    },

    // False if the account was already a collaborator, so callers can tell a new one from a
    // repeated one.
    addCollaborator: (conversationId: string, accountId: string) =>
      addCollaborator(`collaborator_${randomUUID()}`, conversationId, accountId) > 0,
    removeCollaborator: (conversationId: string, accountId: string) =>
      removeCollaborator(conversationId, accountId) > 0,
    collaborators: (conversationId: string) => collaborators(conversationId),
  };
}

export type ConversationStore = ReturnType<typeof createConversationStore>;
