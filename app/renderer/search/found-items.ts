/*
 * Sorts search hits, recent chats and projects into the groups of a result list. With a query, the
 * groups are matching projects, title hits and message hits; without one, there are only recent
 * chats. The chats share one numbering for shortcuts, which is handed out in the order in which
 * the groups are built.
 */
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { ConversationSearchResult } from '../services/cloud/conversations/search-requests';
import type { Project } from '../services/cloud/projects/project';

const MOST_RECENT = 12;
const MOST_PROJECTS = 8;
const MOST_SHORTCUTS = 9;
export const SHORTEST_QUERY = 2;

/** A chat in the list; what was found in it, unless it is only a recent one. */
export interface FoundChat {
  key: string;
  conversation: Conversation;
  hit: ConversationSearchResult | null;
  /** Its place among the first chats, from 1 on. */
  shortcut: number | null;
}

export interface FoundItems {
  projects: Project[];
  /** Without a query. */
  recent: FoundChat[];
  titles: FoundChat[];
  messages: FoundChat[];
}

/** Enough to draw the row; the real one is read when it is chosen. */
const conversationFromSearchHit = (hit: ConversationSearchResult): Conversation => ({
  id: hit.conversation_id,
  title: hit.title,
  project_id: hit.project_id,
  status: 'active',
  updated_at: hit.updated_at,
  last_message_at: hit.updated_at,
});

/**
 * NFKC unifies variants of a character, such as full-width letters, so that they match the plain
 * ones.
 */
const folded = (text: string) => text.normalize('NFKC').toLocaleLowerCase();

export function matchingProjects(projects: readonly Project[], query: string): Project[] {
  const sought = folded(query);
  // The length is measured after folding: the single ligature "ﬁ" becomes "fi" and is long enough.
  if (sought.length < SHORTEST_QUERY) return [];
  return projects.filter(({ name }) => folded(name).includes(sought)).slice(0, MOST_PROJECTS);
}

export function foundItems(
  query: string,
  hits: readonly ConversationSearchResult[],
  recents: readonly Conversation[],
  projects: readonly Project[],
): FoundItems {
  const shortcuts = new Map<string, number>();
  // A chat that was found more than once keeps its first number. After nine different chats,
  // further ones get null.
  const shortcutOf = (id: string) => {
    if (!shortcuts.has(id) && shortcuts.size < MOST_SHORTCUTS)
      shortcuts.set(id, shortcuts.size + 1);
    return shortcuts.get(id) ?? null;
  };
  const found = (kind: 'title' | 'message') =>
    hits
      .filter(({ match }) => match.kind === kind)
      .map((hit, index) => ({
        key: `${kind}:${hit.conversation_id}:${index}`,
        conversation: conversationFromSearchHit(hit),
        hit,
        shortcut: shortcutOf(hit.conversation_id),
      }));
  if (query) {
    // Must be built before the messages, so that the titles get the lowest numbers.
    const titles = found('title');
    return {
      projects: matchingProjects(projects, query),
      recent: [],
      titles,
      messages: found('message'),
    };
  }
  const recent = recents.slice(0, MOST_RECENT).map((conversation) => ({
    key: conversation.id,
    conversation,
    hit: null,
    shortcut: shortcutOf(conversation.id),
  }));
  return { projects: [], recent, titles: [], messages: [] };
}
