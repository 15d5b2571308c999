import { replaceEqualDeep } from '@tanstack/react-query';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { SidebarSection } from '../../services/cloud/conversations/conversation-requests';
import type { Project } from '../../services/cloud/projects/project';
import type { SidebarSectionState } from '../sidebar-state';

/**
 * The lists of chats by project ID. The keys `pinned` and `none` stand for the pinned chats and those without a
 * project.
 */
export type Sections = Readonly<Record<string, SidebarSectionState>>;

export const PINNED = 'pinned';
export const NO_PROJECT = 'none';

export const PAGE_SIZE = 20;
/**
 * The number of projects whose chats are loaded with one request. The service accepts up to 100, but processing such a
 * large response would block the page.
 */
const BATCH_SIZE = 25;

export const emptySectionState = (visibleCount = 0): SidebarSectionState => ({
  conversations: [],
  visibleCount,
  total: 0,
  nextCursor: null,
  hasLoadedConversations: false,
  isLoading: false,
  isLoadingMore: false,
  error: null,
});

export const getSectionKey = ({ kind, project_id }: SidebarSection): string =>
  kind === PINNED ? PINNED : (project_id ?? NO_PROJECT);

/** Returns the keys of the groups whose chats must be loaded. These are the expanded ones and the open project. */
export function expandedGroups(
  projects: readonly Project[],
  collapsed: Readonly<Record<string, boolean>>,
  activeProjectId: string | null,
): string[] {
  const open = [...projects.map(({ id }) => id), NO_PROJECT].filter((key) => !collapsed[key]);
  return [...new Set(activeProjectId ? [...open, activeProjectId] : open)];
}

/**
 * Divides the IDs of the expanded projects into batches, one for each request. There is always at least one batch,
 * possibly empty, because the first request also loads the pinned chats.
 */
export function batchExpandedProjectIds(
  keys: readonly string[],
  activeProjectId: string | null,
): string[][] {
  const isActive = (key: string) => key === activeProjectId;
  const ordered = [...keys.filter(isActive), ...keys.filter((key) => !isActive(key))];
  const count = Math.max(1, Math.ceil(ordered.length / BATCH_SIZE));
  return Array.from({ length: count }, (_, index) =>
    ordered.slice(index * BATCH_SIZE, (index + 1) * BATCH_SIZE),
  );
}

/** Reuses the objects of unchanged chats, so that their rows don't render again. */
function reuseUnchanged(current: Conversation[], page: readonly Conversation[]): Conversation[] {
  const currentById = new Map(current.map((conversation) => [conversation.id, conversation]));
  const adopted = page.map(
    (item) => replaceEqualDeep(currentById.get(item.id), item) as Conversation,
  );
  const isSame =
    adopted.length === current.length && adopted.every((item, index) => item === current[index]);
  return isSame ? current : adopted;
}

/** Replaces the chats of a list with the loaded page. With `append`, adds the page to the end of the list instead. */
export function mergeSectionPage(
  state: SidebarSectionState = emptySectionState(),
  { items, total, next_cursor }: SidebarSection,
  { append = false } = {},
): SidebarSectionState {
  const currentChats = state.conversations;
  const currentIds = new Set(append ? currentChats.map(({ id }) => id) : []);
  return {
    ...state,
    conversations: append
      ? [...currentChats, ...items.filter(({ id }) => !currentIds.has(id))]
      : reuseUnchanged(currentChats, items),
    total,
    nextCursor: next_cursor,
    hasLoadedConversations: true,
    isLoading: false,
    isLoadingMore: false,
    error: null,
  };
}

/** Returns the same object if nothing has changed, so that React doesn't render the sidebar again. */
export function updateSections(
  sections: Sections,
  keys: readonly string[],
  getChange: (state: SidebarSectionState, key: string) => Partial<SidebarSectionState>,
): Sections {
  const changed: [string, SidebarSectionState][] = [];
  for (const key of keys) {
    const state = sections[key] ?? emptySectionState();
    const change = getChange(state, key);
    const isNew = Object.entries(change).some(
      ([field, value]) => state[field as keyof SidebarSectionState] !== value,
    );
    if (isNew || !sections[key]) changed.push([key, { ...state, ...change }]);
  }
  return changed.length > 0 ? { ...sections, ...Object.fromEntries(changed) } : sections;
}

export const setVisibleChatCounts = (
  sections: Sections,
  counts: Readonly<Record<string, number>>,
): Sections =>
  updateSections(sections, Object.keys(counts), (_state, key) => ({ visibleCount: counts[key] }));

export const clearLoadingFlags = (sections: Sections): Sections =>
  updateSections(sections, Object.keys(sections), () => ({
    isLoading: false,
    isLoadingMore: false,
  }));

export const removeConversationFromSections = (
  sections: Sections,
  id: string,
  keys = Object.keys(sections),
): Sections =>
  updateSections(sections, keys, ({ conversations }) => {
    const remaining = conversations.filter((conversation) => conversation.id !== id);
    return remaining.length < conversations.length ? { conversations: remaining } : {};
  });

/** Returns each chat only once, in the order in which the groups contain them. */
export function listLoadedConversations(sections: Sections): Conversation[] {
  const { [PINNED]: pinned, ...groups } = sections;
  const chatsById = new Map<string, Conversation>();
  for (const state of [pinned, ...Object.values(groups)]) {
    for (const conversation of state?.conversations ?? []) {
      chatsById.set(conversation.id, conversation);
    }
  }
  return [...chatsById.values()];
}
