import {
  containsMatch,
  createSearchPattern,
  findMatchRanges,
  normalizeUnicodeForSearch,
  type TextRange,
} from '../../../base/common/search-pattern';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { ConversationSearchResult } from '../services/cloud/conversations/search-requests';
import type { Project } from '../services/cloud/projects/project';

const MOST_RECENT = 12;
const MOST_PROJECTS = 8;
const MOST_SHORTCUTS = 9;
const MOST_PLACES = 2;
export const SHORTEST_QUERY = 2;

/** A part of a message that the search has found. */
export interface FoundPassage {
  text: string;
  /** The positions of the matches in the text. */
  matches: TextRange[];
  hit: ConversationSearchResult;
}

/** A chat in the list of results. `hit` is null if the chat is only listed because it is recent. */
export interface FoundChat {
  key: string;
  conversation: Conversation;
  hit: ConversationSearchResult | null;
  /** The best matching passages of the chat. */
  passages: FoundPassage[];
  /** The digit of the keyboard shortcut that opens the chat. Null if all digits are taken. */
  shortcut: number | null;
}

export interface SearchResults {
  projects: Project[];
  /** The most recent chats. Empty if there is a query. */
  recent: FoundChat[];
  titles: FoundChat[];
  messages: FoundChat[];
}

type Hit = ConversationSearchResult;

/**
 * Returns the positions of the matches in a hit's snippet. The service counts code points, but JavaScript strings count
 * UTF-16 code units. The ranges may also overlap.
 */
function getMatches({ snippet, highlights = [] }: Hit['match']): TextRange[] {
  const codePoints = [...(snippet ?? '')];
  const getPosition = (count: number) => codePoints.slice(0, count).join('').length;
  const matches: TextRange[] = [];
  for (const highlight of highlights.toSorted((a, b) => a.start - b.start)) {
    const start = Math.max(getPosition(Math.max(0, highlight.start)), matches.at(-1)?.end ?? 0);
    const end = getPosition(Math.max(0, highlight.end));
    if (end > start) matches.push({ start, end });
  }
  return matches;
}

/** Returns the first text in a message that matches the search, or null if the service has reported no positions. */
export function getMatchedText({ match }: Hit): string | null {
  const [first] = getMatches(match);
  return first && match.snippet ? match.snippet.slice(first.start, first.end) : null;
}

/**
 * Returns the matching passages. They may repeat the title, because it often consists of the first prompt, and only a
 * passage leads to that prompt.
 */
function getPassages(hits: readonly Hit[], query: string): FoundPassage[] {
  const passages = new Map<string, FoundPassage>();
  for (const hit of hits) {
    const text = hit.match.snippet;
    if (!text || passages.has(text)) continue;
    const matches = getMatches(hit.match);
    passages.set(text, {
      text,
      matches: matches.length > 0 ? matches : findMatchRanges(text, createSearchPattern(query)),
      hit,
    });
  }
  return [...passages.values()].slice(0, MOST_PLACES);
}

/**
 * Creates a conversation that only has the data shown in its row. The complete conversation is loaded when the user
 * chooses it.
 */
const conversationFromSearchHit = (hit: ConversationSearchResult): Conversation => ({
  id: hit.conversation_id,
  title: hit.title,
  project_id: hit.project_id,
  status: hit.status ?? 'active',
  updated_at: hit.updated_at,
  last_message_at: hit.updated_at,
});

export function findProjects(projects: readonly Project[], query: string): Project[] {
  if (normalizeUnicodeForSearch(query).length < SHORTEST_QUERY) return [];
  const sought = createSearchPattern(query);
  return projects.filter(({ name }) => containsMatch(name, sought)).slice(0, MOST_PROJECTS);
}

export function groupSearchResults(
  query: string,
  hits: readonly ConversationSearchResult[],
  recents: readonly Conversation[],
  projects: readonly Project[],
): SearchResults {
  const shortcuts = new Map<string, number>();
  const getShortcut = (id: string) => {
    if (!shortcuts.has(id) && shortcuts.size < MOST_SHORTCUTS)
      shortcuts.set(id, shortcuts.size + 1);
    return shortcuts.get(id) ?? null;
  };
  if (query) {
    const chats = [...new Set(hits.map((hit) => hit.conversation_id))].map((id) => {
      const places = hits.filter((hit) => hit.conversation_id === id);
      const hit = places.find(({ match }) => match.kind === 'title') ?? (places[0] as Hit);
      return {
        key: id,
        conversation: conversationFromSearchHit(hit),
        hit,
        passages: getPassages(places, query),
      };
    });
    const found = (kind: Hit['match']['kind']) =>
      chats
        .filter(({ hit }) => hit.match.kind === kind)
        .map((chat) => ({ ...chat, shortcut: getShortcut(chat.key) }));
    const titles = found('title');
    return {
      projects: findProjects(projects, query),
      recent: [],
      titles,
      messages: found('message'),
    };
  }
  const recent = recents.slice(0, MOST_RECENT).map((conversation) => ({
    key: conversation.id,
    conversation,
    hit: null,
    passages: [],
    shortcut: getShortcut(conversation.id),
  }));
  return { projects: [], recent, titles: [], messages: [] };
}
