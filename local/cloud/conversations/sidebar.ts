/*
 * Builds the pages of chats for a sidebar: sections with a total and a cursor, plus the number of
 * chats in each group. A first read returns the pinned section and one section per expanded group,
 * and a later call continues a single section. The cursor carries the kind, the group and the
 * position of the last chat, so the loader keeps no state between calls.
 */
import { z } from 'zod';
import { CloudError } from '../service-module';
import type { SectionKind, SectionPosition } from './conversation-lists';
import type { ConversationRecordBuilder } from './conversation-records';
import type { ConversationStore } from './conversation-store';

/** The ID that the application uses for the group of chats without a project. */
const NO_PROJECT = 'none';
const PINNED_GROUP = 'pinned';

/**
 * The store and the application name this group differently. `groupOf` translates on the way in
 * and `keyOf` on the way out, so they must stay exact opposites.
 */
const groupOf = (key: string) => (key === NO_PROJECT ? '' : key);
const keyOf = (group: string) => (group === '' ? NO_PROJECT : group);

const cursorSchema = z.object({
  kind: z.enum(['pinned', 'recent']),
  group: z.string(),
  activeAt: z.string(),
  id: z.string(),
});

const writeCursor = (cursor: z.infer<typeof cursorSchema>) =>
  Buffer.from(JSON.stringify(cursor)).toString('base64url');

function readCursor(text: string): z.infer<typeof cursorSchema> {
  try {
    return cursorSchema.parse(JSON.parse(Buffer.from(text, 'base64url').toString()));
  } catch {
    throw new CloudError(422, 'invalid_cursor', 'Couldn’t load more chats.');
  }
}

export interface SidebarRequest {
  expanded: string[];
  pinnedProjectId: string | null;
  limit: number;
}

export function createSidebarConversationLoader(
  conversations: ConversationStore,
  records: ConversationRecordBuilder,
) {
  function section(
    readerId: string,
    kind: SectionKind,
    group: string,
    after: SectionPosition | null,
    limit: number,
  ) {
    // Asks for one row more than a page holds. With a limit of 20, a 21st row proves that another
    // page exists. It is cut off, and the cursor points at row 20, so the next page starts with
    // the row that was cut off.
    const { rows, total } = conversations.section(readerId, kind, group, after, limit + 1);
    const page = rows.slice(0, limit);
    const lastItem = page.at(-1);
    return {
      kind: kind === 'pinned' ? 'pinned' : 'project',
      project_id: kind === 'pinned' ? group || null : keyOf(group),
      items: page.map((row) => records.record(row, readerId)),
      total,
      next_cursor:
        rows.length > limit && lastItem
          ? writeCursor({ kind, group, activeAt: lastItem.active_at, id: lastItem.id })
          : null,
    };
  }

  const counts = (readerId: string, groups: Iterable<string>) => {
    const chatCounts = conversations.counts(readerId);
    // Expanded groups without chats get a count of 0 instead of being absent.
    const allGroups = new Set([...groups, ...chatCounts.keys()]);
    const entries = Array.from(allGroups, (group) => [keyOf(group), chatCounts.get(group) ?? 0]);
    return Object.fromEntries(entries);
  };

  return {
    read(readerId: string, { expanded, pinnedProjectId, limit }: SidebarRequest) {
      // The pinned section is added separately below. Duplicate keys are removed so that no group
      // is returned twice.
      const groups = [...new Set(expanded.filter((key) => key !== PINNED_GROUP).map(groupOf))];
      return {
        sections: [
          section(readerId, 'pinned', pinnedProjectId ?? '', null, limit),
          ...groups.map((group) => section(readerId, 'recent', group, null, limit)),
        ],
        visible_conversation_counts: counts(readerId, groups),
      };
    },

    proceed(readerId: string, cursor: string, limit: number) {
      const { kind, group, activeAt, id } = readCursor(cursor);
      return {
        sections: [section(readerId, kind, group, { activeAt, id }, limit)],
        visible_conversation_counts: counts(readerId, []),
      };
    },
  };
}
