import { randomBytes, randomUUID } from 'node:crypto';
import type Database from 'libsql';
import type { PermissionMode } from '../../runtime-link';
import type { ConversationRole } from '../area';
import { createStatements } from '../statements';

export type ConversationStatus = 'active' | 'archived';

export interface ConversationRow {
  id: string;
  /** Null for a chat without a project. */
  project_id: string | null;
  /** Whose desktop does the work. */
  host_id: string;
  host_device_id: string | null;
  /** The checkout that the agents work in; null until the host's desktop has prepared one. */
  execution_binding_id: string | null;
  title: string | null;
  status: ConversationStatus;
  /** JSON. */
  model_selection: string | null;
  default_coding_executor: string | null;
  permission_mode: PermissionMode;
  /** JSON. */
  metadata: string;
  created_at: string;
  updated_at: string;
}

/** The last thing that happened in the conversation: its actor notes each message. */
const ACTIVE_AT =
  'coalesce((SELECT last_message_at FROM conversation_actors WHERE conversation_id = c.id), c.created_at)';

/** Chats of a project belong to its members, all others to their host and whoever was invited. ?1 is the reader. */
const VISIBLE = `CASE WHEN c.project_id IS NULL
  THEN c.host_id = ?1 OR EXISTS (SELECT 1 FROM conversation_collaborators
    WHERE conversation_id = c.id AND account_id = ?1)
  ELSE EXISTS (SELECT 1 FROM project_members WHERE project_id = c.project_id AND account_id = ?1) END`;

const PINNED_FOR =
  'EXISTS (SELECT 1 FROM conversation_pins WHERE account_id = ?1 AND conversation_id = c.id)';

/** ?2 is the group: a project's id, or the empty text for chats without a project. */
const IN_GROUP = "coalesce(c.project_id, '') = ?2";

const SECTIONS = {
  // A chat shows as pinned beside the project that was open, and beside its own.
  pinned: `c.status = 'active' AND ${VISIBLE} AND ${PINNED_FOR} AND (${IN_GROUP} OR EXISTS (
    SELECT 1 FROM conversation_pins WHERE account_id = ?1 AND conversation_id = c.id AND scope = ?2))`,
  recent: `c.status = 'active' AND ${VISIBLE} AND ${IN_GROUP} AND NOT ${PINNED_FOR}`,
};

export type SectionKind = keyof typeof SECTIONS;
export type SectionRow = ConversationRow & { active_at: string };

/** The place after which a section goes on. */
export interface SectionPlace {
  activeAt: string;
  id: string;
}

export function createConversationStore(database: Database.Database, now: () => number) {
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createStatements(database);
  const read = one<ConversationRow>('SELECT * FROM conversations WHERE id = ?');
  const readRole = one<{ hosts: number }>(
    `SELECT c.host_id = ?1 AS hosts FROM conversations c WHERE c.id = ?2 AND ${VISIBLE}`,
  );
  const insert = run(
    `INSERT INTO conversations (id, project_id, host_id, host_device_id, execution_binding_id, status,
       model_selection, default_coding_executor, permission_mode, metadata, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, 'active', ?, ?, ?, '{}', ?, ?)`,
  );
  const update = run(
    `UPDATE conversations SET host_id = ?, host_device_id = ?, execution_binding_id = ?, title = ?, status = ?,
       model_selection = ?, default_coding_executor = ?, permission_mode = ?, metadata = ?, updated_at = ?
     WHERE id = ?`,
  );
  const remove = run('DELETE FROM conversations WHERE id = ?');
  const section = (kind: SectionKind) => ({
    page: all<SectionRow>(
      `SELECT c.*, ${ACTIVE_AT} AS active_at FROM conversations c
       WHERE ${SECTIONS[kind]} AND (${ACTIVE_AT}, c.id) < (?3, ?4)
       ORDER BY active_at DESC, c.id DESC LIMIT ?5`,
    ),
    total: one<{ total: number }>(
      `SELECT count(*) AS total FROM conversations c WHERE ${SECTIONS[kind]}`,
    ),
  });
  const sections = { pinned: section('pinned'), recent: section('recent') };
  const countGroups = all<{ project: string; total: number }>(
    `SELECT coalesce(c.project_id, '') AS project, count(*) AS total FROM conversations c
     WHERE c.status = 'active' AND ${VISIBLE} GROUP BY c.project_id`,
  );
  const LIST = `${VISIBLE} AND (?2 = '' OR c.status = ?2) AND (?3 IS NULL OR ${"coalesce(c.project_id, '') = ?3"})`;
  const list = all<ConversationRow>(
    `SELECT c.* FROM conversations c WHERE ${LIST} ORDER BY ${ACTIVE_AT} DESC, c.id DESC LIMIT ?4 OFFSET ?5`,
  );
  const countList = one<{ total: number }>(
    `SELECT count(*) AS total FROM conversations c WHERE ${LIST}`,
  );
  const titles = all<{ id: string; title: string }>(
    `SELECT c.id, c.title FROM conversations c WHERE ${VISIBLE} AND c.title IS NOT NULL
     ORDER BY ${ACTIVE_AT} DESC, c.id DESC`,
  );
  const byProject = all<ConversationRow>('SELECT * FROM conversations WHERE project_id = ?');
  const pin = run(
    'INSERT INTO conversation_pins (account_id, conversation_id, scope) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const unpin = run('DELETE FROM conversation_pins WHERE account_id = ? AND conversation_id = ?');
  const addCollaborator = run(
    'INSERT INTO conversation_collaborators (id, conversation_id, account_id) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const removeCollaborator = run(
    'DELETE FROM conversation_collaborators WHERE conversation_id = ? AND account_id = ?',
  );
  const collaborators = all<{ id: string; account_id: string }>(
    'SELECT id, account_id FROM conversation_collaborators WHERE conversation_id = ? ORDER BY rowid',
  );

  return {
    conversation: (id: string) => read(id),

    role(accountId: string, conversationId: string): ConversationRole | null {
      const row = readRole(accountId, conversationId);
      if (!row) return null;
      return row.hosts === 1 ? 'host' : 'collaborator';
    },

    create(
      conversation: Omit<
        ConversationRow,
        'id' | 'title' | 'status' | 'metadata' | 'created_at' | 'updated_at'
      >,
    ): ConversationRow {
      const id = `conv_${randomBytes(12).toString('hex')}`;
      insert(
        id,
        conversation.project_id,
        conversation.host_id,
        conversation.host_device_id,
        conversation.execution_binding_id,
        conversation.model_selection,
        conversation.default_coding_executor,
        conversation.permission_mode,
        time(),
        time(),
      );
      return read(id) as ConversationRow;
    },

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

    delete: (id: string) => remove(id) > 0,

    /** One page of a sidebar section, newest first. */
    section(
      accountId: string,
      kind: SectionKind,
      group: string,
      after: SectionPlace | null,
      limit: number,
    ): { rows: SectionRow[]; total: number } {
      const { page, total } = sections[kind];
      const place = after ?? { activeAt: '~', id: '' };
      return {
        rows: page(accountId, group, place.activeAt, place.id, limit),
        total: total(accountId, group)?.total ?? 0,
      };
    },

    /** Active chats by group. */
    counts: (accountId: string): Map<string, number> =>
      new Map(countGroups(accountId).map((row) => [row.project, row.total])),

    list(
      accountId: string,
      filter: { status: string; group: string | null; limit: number; offset: number },
    ): { rows: ConversationRow[]; total: number } {
      const { status, group, limit, offset } = filter;
      return {
        rows: list(accountId, status, group, limit, offset),
        total: countList(accountId, status, group)?.total ?? 0,
      };
    },

    /** Of all the chats that have one, newest first. */
    titles: (accountId: string) => titles(accountId),
    ofProject: (projectId: string) => byProject(projectId),

    pin(accountId: string, conversationId: string, scope: string): void {
      pin(accountId, conversationId, scope);
    },
    unpin(accountId: string, conversationId: string): void {
      unpin(accountId, conversationId);
    },

    addCollaborator: (conversationId: string, accountId: string) =>
      addCollaborator(`collaborator_${randomUUID()}`, conversationId, accountId) > 0,
    removeCollaborator: (conversationId: string, accountId: string) =>
      removeCollaborator(conversationId, accountId) > 0,
    collaborators: (conversationId: string) => collaborators(conversationId),
  };
}

export type ConversationStore = ReturnType<typeof createConversationStore>;
