import type Database from 'libsql';
import { createPreparedStatementFactory } from '../statements';
import type { ConversationRow } from './conversation-store';

/** The SQL expression for the time of the last activity in a conversation. */
const ACTIVE_AT =
  'coalesce((SELECT last_message_at FROM conversation_actors WHERE conversation_id = c.id), c.created_at)';

/**
 * The SQL condition that the account ?1 can see a conversation. Members of a project can see all of its chats. Chats
 * without a project are visible to their host and collaborators. A subagent's conversation is visible to those who can
 * see its parent.
 */
export const IS_VISIBLE = `CASE WHEN c.project_id IS NULL
  THEN c.host_id = ?1 OR EXISTS (SELECT 1 FROM conversation_collaborators
    WHERE conversation_id = coalesce(c.parent_id, c.id) AND account_id = ?1)
  ELSE EXISTS (SELECT 1 FROM project_members WHERE project_id = c.project_id AND account_id = ?1) END`;

/** The SQL condition that a chat has received a prompt. Excludes chats that were created but never used. */
const HAS_PROMPT =
  'EXISTS (SELECT 1 FROM conversation_actors WHERE conversation_id = c.id AND last_prompt IS NOT NULL)';

/**
 * The SQL condition that a conversation must meet to appear in an account's list. Parameter ?1 is the account.
 * Subagents' conversations never appear. A project chat that has neither a title nor a prompt appears only in its
 * creator's list.
 */
const LISTED = `c.parent_id IS NULL AND ${IS_VISIBLE} AND (c.project_id IS NULL OR c.creator_id IS NULL
  OR c.creator_id = ?1 OR c.title IS NOT NULL OR ${HAS_PROMPT})`;

const PINNED_FOR =
  'EXISTS (SELECT 1 FROM conversation_pins WHERE account_id = ?1 AND conversation_id = c.id)';

/** The SQL condition that a chat belongs to the project ?2, or to none if ?2 is empty. */
const IN_GROUP = "coalesce(c.project_id, '') = ?2";

const SECTIONS = {
  // A pinned chat is listed in its own project, and also in the project that was open when the user pinned it.
  pinned: `c.status = 'active' AND ${LISTED} AND ${PINNED_FOR} AND (${IN_GROUP} OR EXISTS (
    SELECT 1 FROM conversation_pins WHERE account_id = ?1 AND conversation_id = c.id AND scope = ?2))`,
  recent: `c.status = 'active' AND ${LISTED} AND ${IN_GROUP} AND NOT ${PINNED_FOR}`,
};

export type SectionKind = keyof typeof SECTIONS;
type SectionRow = ConversationRow & { active_at: string };

/** The last item of a page, after which the next page begins. */
export interface SectionPosition {
  activeAt: string;
  id: string;
}

/** Creates the queries for the sorted, paginated lists of the conversations that a user can see. */
export function createConversationListQueries(database: Database.Database) {
  const { one, all } = createPreparedStatementFactory(database);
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
     WHERE c.status = 'active' AND ${LISTED} GROUP BY c.project_id`,
  );
  const LIST = `${LISTED} AND (?2 = '' OR c.status = ?2) AND (?3 IS NULL OR coalesce(c.project_id, '') = ?3)`;
  const list = all<ConversationRow>(
    `SELECT c.* FROM conversations c WHERE ${LIST} ORDER BY ${ACTIVE_AT} DESC, c.id DESC LIMIT ?4 OFFSET ?5`,
  );
  const countList = one<{ total: number }>(
    `SELECT count(*) AS total FROM conversations c WHERE ${LIST}`,
  );
  const titles = all<{ id: string; title: string }>(
    `SELECT c.id, c.title FROM conversations c WHERE ${LISTED} AND c.title IS NOT NULL
     ORDER BY ${ACTIVE_AT} DESC, c.id DESC`,
  );

  return {
    /** Returns one page of a sidebar section, newest first. */
    section(
      accountId: string,
      kind: SectionKind,
      group: string,
      after: SectionPosition | null,
      limit: number,
    ): { rows: SectionRow[]; total: number } {
      const { page, total } = sections[kind];
      const position = after ?? { activeAt: '~', id: '' };
      return {
        rows: page(accountId, group, position.activeAt, position.id, limit),
        total: total(accountId, group)?.total ?? 0,
      };
    },

    /** Returns the number of active chats in each project, and the number of active chats without a project. */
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

    /** Returns the titles of all chats that have one, newest first. */
    titles: (accountId: string) => titles(accountId),
  };
}
